import type { RunEvent } from '../records/runs.ts'
import { groupEventsByRun } from './groupEventsByRun.ts'
import { isImportRunId } from './importRunId.ts'
import { isFragment } from './joinFragments.ts'
import { isMessageEvent, type MessageEvent } from './messageEvents.ts'

/**
 * All that was written, each sentence once: the messages, what an imported answer said before it used a
 * tool, and what is there of an answer that was stopped.
 */
export function writtenMessages(events: readonly RunEvent[]): MessageEvent[] {
  return groupEventsByRun(events).flatMap(({ runId, events }) => {
    const isWritten = (event: RunEvent): event is MessageEvent =>
      isFragment(event) ? event.text.trim() !== '' : isMessageEvent(event)
    if (isImportRunId(runId)) return events.filter(isWritten)
    return [...events.filter(isMessageEvent), ...unfinishedMessages(events)].sort(
      (a, b) => a.sequence - b.sequence,
    )
  })
}

/** The fragments of each message that never became whole, as one. */
function unfinishedMessages(events: RunEvent[]) {
  const whole = events.filter((event) => event.type === 'assistant' && !event.partial)
  const lastWhole = whole.at(-1)?.sequence ?? -1
  const wholeIds = new Set(whole.map((event) => event.type === 'assistant' && event.itemId))
  const unfinished = new Map<string | undefined, MessageEvent>()
  for (const event of events) {
    if (!isFragment(event)) continue
    const { itemId, sequence, text } = event
    if (itemId === undefined ? sequence < lastWhole : wholeIds.has(itemId)) continue
    const known = unfinished.get(itemId)
    unfinished.set(itemId, known ? { ...known, text: known.text + text } : event)
  }
  return [...unfinished.values()].filter(({ text }) => text.trim())
}
