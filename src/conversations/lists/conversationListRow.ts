/*
 * Flattens a conversation's record and its statistics into one list row. The status, the message
 * count and the run id come from the statistics, the rest from the record, and unread is worked
 * out anew at each call.
 */
import { isConversationUnread } from '../../shared/conversations/readState.ts'
import type { ConversationSummary } from '../../shared/records/conversations.ts'
import type { ConversationDescriptor } from '../store/ConversationStore.ts'

/**
 * Without a search the row carries null as its match.
 */
export function conversationListRow(
  { metadata, statistics }: ConversationDescriptor,
  searchMatch: ConversationSummary['searchMatch'] = null,
): ConversationSummary {
  const { conversationId, title, titleSource, updatedAt, lastViewedAt, attention } = metadata
  const { pinnedAt, archivedAt, trashedAt } = metadata
  return {
    conversationId,
    runId: statistics.latestUserRunId,
    title,
    titleSource,
    startedAt: metadata.createdAt,
    updatedAt,
    lastViewedAt,
    pinnedAt,
    archivedAt,
    trashedAt,
    status: statistics.status,
    unread: isConversationUnread(metadata),
    attention,
    messageCount: statistics.messageCount,
    searchMatch,
  }
}
