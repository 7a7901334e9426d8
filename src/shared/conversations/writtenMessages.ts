import type { RunEvent } from '../records/runs.ts'
import { groupEventsByRun } from './groupEventsByRun.ts'
import { isForeignRunId } from './importRunId.ts'
import { isFragment } from './joinFragments.ts'
import {
  type AssistantEvent,
  isFinalAssistantEvent,
  isMessageEvent,
  type MessageEvent,
} from './messageEvents.ts'

/**
 * All that was written, each sentence once: the messages, what an imported answer said before it used a
 * tool, and what is there of an answer that was stopped.
 */
export function writtenMessages(events: readonly RunEvent[]): MessageEvent[] {
  return groupEventsByRun(events).flatMap(({ runId, events }) => {
    const whole = events.filter(isFinalAssistantEvent)
    const rest = unfinishedMessages(events, whole)
    const progress = isForeignRunId(runId) ? progressMessages(events, whole) : []
    return [...events.filter(isMessageEvent), ...rest, ...progress].sort(
      (a, b) => a.sequence - b.sequence,
    )
  })
}

/** The fragments of each message that never became whole, as one. */
function unfinishedMessages(events: RunEvent[], whole: AssistantEvent[]) {
  const lastWhole = whole.at(-1)?.sequence ?? -1
  const wholeIds = new Set(whole.map(({ itemId }) => itemId))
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

/** Imports keep as fragments what was said on the way. Those of our own runs return in their message. */
function progressMessages(events: RunEvent[], whole: AssistantEvent[]) {
  const lastWhole = whole.at(-1)?.sequence ?? -1
  return events.filter(
    (event): event is AssistantEvent =>
      isFragment(event) &&
      event.sequence < lastWhole &&
      event.text.trim() !== '' &&
      !whole.some(({ text }) => text.includes(event.text.trim())),
  )
}
