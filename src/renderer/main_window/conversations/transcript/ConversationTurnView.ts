import type { RunEvent } from '../../../../shared/records/runs.ts'

export type EventOf<Type extends RunEvent['type']> = Extract<RunEvent, { type: Type }>

/** One run of a conversation, as the transcript shows it. */
export interface ConversationTurnView {
  runId: string
  userEvents: EventOf<'user'>[]
  /** The questions that wait for the user. */
  interactions: EventOf<'interaction'>[]
  assistantText: string
  /** When the answer was written; null until there is one. */
  assistantOccurredAt: string | null
  /** One of each document, the latest. */
  artifacts: EventOf<'artifact'>[]
  failureEvents: EventOf<'failed'>[]
  /** The steps of the work, and what was said between them that isn't in the answer. */
  detailEvents: RunEvent[]
  /** Fragments that were streamed, and are in the answer. */
  partialUpdateCount: number
  /** The run has not ended. */
  active: boolean
  /** What the assistant does now. */
  activityLabel: string
}
