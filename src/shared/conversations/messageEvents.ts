import type { RunEvent } from '../records/runs.ts'

export type AssistantEvent = Extract<RunEvent, { type: 'assistant' }>
export type MessageEvent = Extract<RunEvent, { type: 'user' }> | AssistantEvent

/** An answer as it stands, not a streamed fragment of it. */
export function isFinalAssistantEvent(event: RunEvent): event is AssistantEvent {
  return event.type === 'assistant' && !event.partial
}

/** What was said, by the user or in answer. */
export function isMessageEvent(event: RunEvent): event is MessageEvent {
  return event.type === 'user' || isFinalAssistantEvent(event)
}
