import { ConversationOperations } from '../../../conversations/ConversationOperations.ts'
import { ConversationLists } from '../../../conversations/lists/ConversationLists.ts'
import { ConversationOrganizer } from '../../../conversations/lists/ConversationOrganizer.ts'
import { ActiveConversationRuns } from '../../../conversations/runs/ActiveConversationRuns.ts'
import { openConversationStores } from '../../../conversations/store/openConversationStores.ts'
import { ConversationTransferService } from '../../../conversations/transfer/ConversationTransferService.ts'
import { HistoryChangeGuard } from '../../../conversations/transfer/HistoryChangeGuard.ts'
import type { Foundations } from '../../ApplicationServices.ts'

export type ApplicationConversations = Awaited<ReturnType<typeof startConversations>>

/** The user's conversations of every workspace. */
export async function startConversations({
  desktop,
  shutDown,
  userData,
  sendToWindow,
}: Foundations) {
  const stores = openConversationStores(desktop.encryption, userData)
  shutDown.onEnd(() => stores.store.close())
  const shared = {
    ...stores,
    /** The turns of those who read a conversation, decide and then write. */
    operations: new ConversationOperations(),
    activeRuns: new ActiveConversationRuns(),
    historyGuard: new HistoryChangeGuard(),
    queueChanged: (conversationId: string) =>
      void sendToWindow('runtime.queue.changed', { conversationId }),
  }
  return {
    ...shared,
    lists: new ConversationLists(shared),
    organizer: new ConversationOrganizer(shared),
    transfers: new ConversationTransferService(stores.store),
  }
}
