/*
 * Reads the subscription's usage through askAgent and posts the outcome to the main process. The
 * reader holds one AbortController for each request id while its read runs, and a second read with
 * the same id takes the place of the first. answerUsageRequest maps what the reader returns and
 * answers with either a usage report or an error text.
 */
import type { MainProcess } from '../MainProcess.ts'
import { askAgent, failureText, type Inquiry, workingTools } from './askAgent.ts'
import { mapUsageSnapshot } from './mapUsageSnapshot.ts'

/** Reads how much of the subscription's allowance is used. */
export class UsageReader {
  #active = new Map<string, AbortController>()

  /** Replaces an unfinished read of the same request. */
  async read({ requestId, ...inquiry }: Inquiry) {
    // This must come before the new controller is stored, or the read would abort itself.
    this.cancel(requestId)
    const stop = new AbortController()
    this.#active.set(requestId, stop)
    try {
      return await askAgent(
        inquiry,
        { settingSources: ['user'], disallowedTools: [...workingTools, 'ToolSearch'] },
        (agent) => agent.usage_EXPERIMENTAL_MAY_CHANGE_DO_NOT_RELY_ON_THIS_API_YET(),
        stop,
      )
    } catch (failure) {
      // Once the signal is aborted, whatever was thrown is replaced by this one message.
      if (stop.signal.aborted) throw new Error('Claude usage could not load in time.')
      throw failure
    } finally {
      // A read that was replaced may end late. It then finds the newer controller under its id and
      // must leave it, or cancel could no longer reach the newer read.
      if (this.#active.get(requestId) === stop) this.#active.delete(requestId)
    }
  }

  cancel(requestId: string) {
    this.#active.get(requestId)?.abort()
  }
}

export async function answerUsageRequest(
  main: Pick<MainProcess, 'postToMain'>,
  reader: Pick<UsageReader, 'read'>,
  inquiry: Inquiry,
) {
  const reply = { type: 'usage-result', requestId: inquiry.requestId } as const
  try {
    // Mapping happens inside the try as well, so an answer that makes it throw still gets a reply.
    const usage = mapUsageSnapshot(await reader.read(inquiry))
    main.postToMain({ ...reply, usage, error: null })
  } catch (failure) {
    const error = failureText(failure, 'Claude usage could not load.')
    main.postToMain({ ...reply, usage: null, error })
  }
}
