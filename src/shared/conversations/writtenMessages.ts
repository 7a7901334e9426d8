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
    const unfinished = unfinishedMessages(events)
    const progress = isForeignRunId(runId) ? progressMessages(events) : []
    return [...events.filter(isMessageEvent), ...unfinished, ...progress].sort(
      (a, b) => a.sequence - b.sequence,
    )
  })
}

/** The fragments of each message that never became whole, as one. */
function unfinishedMessages(events: RunEvent[]) {
  const whole = events.filter(isFinalAssistantEvent)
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

/**
 * What was said on the way, which imports keep as fragments. Those of our own runs are the pieces of the
 * message that follows them.
 */
function progressMessages(events: RunEvent[]) {
  const progress: AssistantEvent[] = []
  /** Of the message that follows, what no fragment has told yet. */
  let untold: string | undefined
  for (const event of events.toReversed()) {
    if (isFinalAssistantEvent(event)) untold = withoutSpace(event.text)
    if (!isFragment(event) || untold === undefined) continue
    const text = withoutSpace(event.text)
    if (untold.endsWith(text)) untold = untold.slice(0, untold.length - text.length)
    else progress.push(event)
  }
  return progress
}

/** Some messages lose what surrounds them when they are whole. */
function withoutSpace(text: string) {
  return text.replace(/\s+/g, '')
}
