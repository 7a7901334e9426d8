import { isFragment } from '../../../../shared/conversations/joinFragments.ts'
import type { AssistantEvent } from '../../../../shared/conversations/messageEvents.ts'
import type { RunEvent } from '../../../../shared/records/runs.ts'
import type { StreamedMessage } from '../../shell/state/streamedMessages.ts'

/** What the window has heard of one run. */
export interface LiveRun {
  events: RunEvent[]
  messages: StreamedMessage[]
}

/** Joins what is stored of a run with what the window has heard of it since. */
export function mergeLiveRunEvents(stored: readonly RunEvent[], { events, messages }: LiveRun) {
  // Events come in order, and there may be thousands.
  if (stored.length === 0 && messages.length === 0) return { events, fragments: 0 }
  const isStreamed = (fragment: AssistantEvent) =>
    messages.some(
      ({ event, firstSequence }) =>
        event.itemId === fragment.itemId &&
        firstSequence <= fragment.sequence &&
        fragment.sequence <= event.sequence,
    )
  const heard = [...events, ...messages.map(({ event }) => event)]
  const heardPlaces = new Set(stored.length > 0 ? heard.map(({ sequence }) => sequence) : [])
  const others = stored.filter(
    (event) => !heardPlaces.has(event.sequence) && !(isFragment(event) && isStreamed(event)),
  )
  return {
    events: [...others, ...heard].sort((a, b) => a.sequence - b.sequence),
    fragments:
      others.filter(isFragment).length +
      messages.reduce((sum, message) => sum + message.fragments, 0),
  }
}
