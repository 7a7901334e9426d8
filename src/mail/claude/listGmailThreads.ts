/*
 * Asks Gmail's connector for the message ids of given threads, and turns its answers into a plain
 * list. `listGmailThreads` plans one call for each thread and pairs whatever is not listed
 * afterwards with a reason. `listedThreads` reads the raw answers both for that check and for
 * callers, who get the answers and not the list. `isThreadRefusal` then tells which reasons make
 * another way of reading worthwhile.
 */
import { asMap } from '../../shared/asMap.ts'
import type { SourceFailure } from '../../shared/errors/sourceFailure.ts'
import type { MailRequest } from '../MailSource.ts'
import { firstText } from '../threads/extractMailBody.ts'
import type { MailAnswer } from '../threads/readMailAnswers.ts'
import type { ConnectorRuns } from './ConnectorRuns.ts'
import { getThread } from './claudeMailTools.ts'
import { answerWhenComplete, lines, mailReadPreamble } from './mailPrompts.ts'
import type { ObservedRead } from './observeMailReads.ts'

/** A thread as a list tells it. */
export interface ListedThread {
  threadId: string
  messageIds: string[]
  /** All of it was deleted, or is spam. */
  isExcluded: boolean
}

/** The threads that lie in answers of Gmail's connector. */
export function listedThreads(answers: readonly MailAnswer[]): ListedThread[] {
  return answers.flatMap(({ value }) => {
    const { threads } = asMap(value) ?? {}
    // A search answers with a list of threads, while a call for one thread answers with the thread
    // itself; both forms end up in `describe`.
    return (Array.isArray(threads) ? threads : [value]).flatMap((thread) => describe(thread) ?? [])
  })
}

function describe(value: unknown): ListedThread | undefined {
  const { id, threadId, messages } = asMap(value) ?? {}
  const ownId = firstText(id, threadId)
  // Without the check for an empty list, `every` below would hold for no messages at all and call
  // the thread excluded.
  if (!ownId || !Array.isArray(messages) || messages.length === 0) return
  const given = messages.map(asMap)
  const messageIds = given.flatMap((message) => firstText(message?.id) ?? [])
  // One message outside trash and spam keeps the thread, and so does one whose labels aren't
  // given.
  const isExcluded = given.every((message) => {
    const labels = message?.labelIds
    return Array.isArray(labels) && (labels.includes('TRASH') || labels.includes('SPAM'))
  })
  return { threadId: ownId, messageIds, isExcluded }
}

interface ThreadListing {
  answers: ObservedRead[]
  /** Why a thread couldn't be listed. */
  failures: Map<string, SourceFailure>
}

const notListed: SourceFailure = { stage: 'read', code: 'incomplete', count: 1 }

/** Names all messages of threads, without their texts: a search names only the oldest ones. */
export async function listGmailThreads(
  runs: ConnectorRuns,
  request: MailRequest,
  threadIds: readonly string[],
): Promise<ThreadListing> {
  const prompt = lines(
    mailReadPreamble,
    `List the messages of each supplied Gmail thread of ${request.account.address} with the planned get_thread calls.`,
    "If get_thread returns a permission error for a known thread, do not repeat it or search by subject. Continue with the other requested threads, then finish this pass; the application will recover the failed thread through its verified message IDs. This endpoint error alone is not proof that the user's account needs different permissions.",
    answerWhenComplete,
  )
  const plan = threadIds.map((threadId) => ({
    toolName: getThread,
    input: { threadId, messageFormat: 'MINIMAL' },
  }))
  const { observed, readFailures, failure } = await runs.readPlanned({ ...request, prompt }, plan)
  // Success is judged by what can be read from the answers: a call that succeeded but gave no
  // usable thread still counts as not listed.
  const listed = new Set(listedThreads(observed).map(({ threadId }) => threadId))
  const failures = new Map<string, SourceFailure>()
  for (const threadId of threadIds) {
    if (listed.has(threadId)) continue
    const own = readFailures.find(({ input }) => input.threadId === threadId)
    // The thread's own failure comes first, then that of the whole run. The last resort is for a
    // thread that was left out without any error.
    failures.set(threadId, own?.failure ?? failure ?? notListed)
  }
  return { answers: observed, failures }
}

/** Gmail's tool for threads refuses some that can be read message by message. */
export function isThreadRefusal({ stage, code }: SourceFailure) {
  // The stage counts too: a permission failure of the runtime concerns the run, not this one
  // thread.
  return (
    stage === 'read' && ['permission', 'not-found', 'invalid-request', 'unknown'].includes(code)
  )
}
