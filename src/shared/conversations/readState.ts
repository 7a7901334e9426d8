import type { ConversationRecord, EventPosition } from '../records/conversations.ts'
import type { RunEvent } from '../records/runs.ts'
import { isFinalAssistantEvent } from './messageEvents.ts'

/** What one more event changes in the conversation's record. */
export function applyEventToRecord(record: ConversationRecord, event: RunEvent) {
  const next: ConversationRecord = { ...record, updatedAt: event.occurredAt }
  if (event.type === 'user') {
    // Whoever answers has read what came before.
    next.readThroughEvent = record.lastAssistantEvent
    next.manuallyUnread = false
    next.attention = 'none'
  }
  if (isFinalAssistantEvent(event)) {
    next.lastAssistantEvent = { runId: event.runId, sequence: event.sequence }
  }
  return next
}

/** The newest answer, up to which a conversation that arrives as read has been seen. */
export function lastAnswerPosition(events: readonly RunEvent[]): EventPosition | null {
  const answer = events.findLast(isFinalAssistantEvent)
  return answer ? { runId: answer.runId, sequence: answer.sequence } : null
}

export function isConversationUnread(record: ConversationRecord) {
  const { manuallyUnread, lastAssistantEvent, readThroughEvent } = record
  if (manuallyUnread) return true
  return lastAssistantEvent !== null && !isSamePosition(lastAssistantEvent, readThroughEvent)
}

/** The change that makes a conversation read or unread. */
export function readStateUpdate(record: ConversationRecord, read: boolean, now: string) {
  // To set it back to unread is not to view it.
  if (!read) return { manuallyUnread: true }
  return {
    lastViewedAt: now,
    readThroughEvent: record.lastAssistantEvent,
    manuallyUnread: false,
  }
}

function isSamePosition(a: EventPosition, b: EventPosition | null) {
  return a.runId === b?.runId && a.sequence === b.sequence
}
