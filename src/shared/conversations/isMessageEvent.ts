import type { RunEvent } from '../records/runs.ts'

type MessageEvent = Extract<RunEvent, { type: 'user' | 'assistant' }>

/** Whether an event is something that was said, rather than a streamed fragment or a step of work. */
export function isMessageEvent(event: RunEvent): event is MessageEvent {
  return event.type === 'user' || (event.type === 'assistant' && !event.partial)
}
