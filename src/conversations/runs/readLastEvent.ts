import type { ConversationStore } from '../store/ConversationStore.ts'

/** What was said last in the conversation, also when it was still waiting to be stored. */
export async function readLastEvent(
  store: Pick<ConversationStore, 'readEventPage'>,
  workspaceId: string,
  conversationId: string,
) {
  const { events } = await store.readEventPage(workspaceId, conversationId, {
    direction: 'latest',
    cursor: null,
    limit: 1,
    markRead: false,
  })
  return events.at(-1)
}
