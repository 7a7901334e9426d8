import type { RunEvent } from '../records/runs.ts'
import type { AssistantEvent } from './messageEvents.ts'

/** Makes one event of each row of streamed fragments, which nobody reads one by one any more. */
export function joinFragments(events: readonly RunEvent[]) {
  const joined: RunEvent[] = []
  for (const event of events) {
    const last = joined.at(-1)
    if (last && isFragment(last) && isFragment(event) && last.itemId === event.itemId) {
      joined[joined.length - 1] = { ...last, text: last.text + event.text }
    } else {
      joined.push(event)
    }
  }
  return joined
}

/** A piece of an answer that is still being written. */
export function isFragment(event: RunEvent): event is AssistantEvent {
  return event.type === 'assistant' && event.partial
}
