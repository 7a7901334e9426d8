import { isEndOfRun } from '../../shared/conversations/isEndOfRun.ts'
import type { ConversationStore } from '../store/ConversationStore.ts'
import type { ActiveConversationRuns } from './ActiveConversationRuns.ts'
import { readLastEvent } from './readLastEvent.ts'

/**
 * Ends the last run of a conversation when a crash, a quit or another workspace has cut it off:
 * without an end it would be shown as "Thinking…" for ever. To be called in the conversation's turn.
 */
export async function endAbandonedRun(
  store: Pick<ConversationStore, 'describe' | 'readEventPage' | 'endRun'>,
  activeRuns: Pick<ActiveConversationRuns, 'ofConversation'>,
  workspaceId: string,
  conversationId: string,
) {
  const conversation = await store.describe(workspaceId, conversationId)
  const isOpen = conversation?.statistics.status === 'active' && conversation.statistics.eventCount
  if (!isOpen || activeRuns.ofConversation(workspaceId, conversationId)) return
  const last = (await readLastEvent(store, workspaceId, conversationId))!
  // Its end was only waiting to be stored.
  if (isEndOfRun(last)) return
  const { runId, mode, sequence, occurredAt, parentRunId } = last
  await store.endRun(workspaceId, conversationId, {
    schemaVersion: 1,
    runId,
    mode,
    sequence: sequence + 1,
    occurredAt,
    parentRunId,
    type: 'failed',
    code: 'cancelled',
    message: 'Tavrin was closed, or another workspace opened, before this was finished.',
    recoverable: false,
  })
}
