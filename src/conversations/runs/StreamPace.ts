import { isFragment } from '../../shared/conversations/joinFragments.ts'
import type { AssistantEvent } from '../../shared/conversations/messageEvents.ts'
import type { RunEventNotice } from '../../shared/records/runs.ts'

/** How long fragments wait for those that follow: no reader sees a difference. */
const pace = 50
/** Nobody reads more of a message while it grows. Its end brings all of it. */
const longestText = 200_000

interface Stream {
  /** The message whose text has come so far. */
  itemId: string | undefined
  length: number
  waiting: { event: AssistantEvent; conversationId: string | null; fragments: number } | null
}

/**
 * Passes on what runs report, streamed text only so often and so much of it: the window gets one
 * thing after the other, and its answers would have to wait behind thousands of fragments.
 */
export class StreamPace {
  #send: (notice: RunEventNotice) => void
  #streams = new Map<string, Stream>()
  #timer: NodeJS.Timeout | undefined

  constructor(send: (notice: RunEventNotice) => void) {
    this.#send = send
  }

  pass(notice: RunEventNotice) {
    const { event, conversationId } = notice
    const { runId } = event
    if (isFragment(event)) {
      this.#hold(event, conversationId)
      return
    }
    this.#release(runId)
    this.#streams.delete(runId)
    this.#send(notice)
  }

  #hold(event: AssistantEvent, conversationId: string | null) {
    const { runId, itemId, sequence } = event
    let stream = this.#streams.get(runId)
    const last = stream?.waiting?.event
    if (!stream || stream.itemId !== itemId || (last && last.sequence !== sequence - 1)) {
      this.#release(runId)
      stream = { itemId, length: 0, waiting: null }
      this.#streams.set(runId, stream)
    }
    const text = event.text.slice(0, Math.max(0, longestText - stream.length))
    stream.length += text.length
    const { waiting } = stream
    stream.waiting = {
      event: { ...event, text: (waiting?.event.text ?? '') + text },
      conversationId,
      fragments: (waiting?.fragments ?? 0) + 1,
    }
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined
      for (const streaming of this.#streams.keys()) this.#release(streaming)
    }, pace)
  }

  #release(runId: string) {
    const stream = this.#streams.get(runId)
    if (!stream?.waiting) return
    const { waiting } = stream
    stream.waiting = null
    this.#send(waiting)
  }
}
