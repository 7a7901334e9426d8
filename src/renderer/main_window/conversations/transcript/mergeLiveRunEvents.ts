import { isFragment } from '../../../../shared/conversations/joinFragments.ts'
import type { RunEvent } from '../../../../shared/records/runs.ts'
import type { StreamedMessage } from '../../shell/state/streamedMessages.ts'

/** What the window has heard of one run. */
export interface LiveRun {
  events: RunEvent[]
  messages: StreamedMessage[]
}

/** Joins what is stored of a run with what the window has heard of it since. */
export function mergeLiveRunEvents(stored: readonly RunEvent[], { events, messages }: LiveRun) {
  const fragments = stored.filter(isFragment)
  if (events.length === 0 && messages.length === 0)
    return { events: stored, fragments: fragments.length }

  const isStreamed = (fragment: RunEvent) =>
    isFragment(fragment) &&
    messages.some(
      ({ event, firstSequence }) =>
        event.itemId === fragment.itemId &&
        firstSequence <= fragment.sequence &&
        fragment.sequence <= event.sequence,
    )
  const all = [
    ...stored.filter((event) => !isStreamed(event)),
    ...events,
    ...messages.map(({ event }) => event),
  ]
  const bySequence = new Map(all.map((event) => [event.sequence, event]))
  return {
    events: [...bySequence.values()].sort((a, b) => a.sequence - b.sequence),
    fragments:
      fragments.filter((event) => !isStreamed(event)).length +
      messages.reduce((sum, message) => sum + message.fragments, 0),
  }
}
