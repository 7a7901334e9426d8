import type { DesktopEncryption } from '../../platform/Desktop.ts'
import { ComposerHistoryStore } from './ComposerHistoryStore.ts'
import { ConversationQueueStore } from './ConversationQueueStore.ts'
import { ConversationStore } from './ConversationStore.ts'
import { EncryptedFiles, unlockFor } from './EncryptedFiles.ts'

/** The three stores in the user data folder that share one key. */
export function openConversationStores(
  encryption: DesktopEncryption,
  userData: (name: string) => string,
) {
  const conversations = userData('conversations')
  const history = userData('composer-history')
  const queue = userData('conversation-queue')
  const unlock = unlockFor(encryption, [conversations, history, queue])
  const filesFor = (purpose: string) => new EncryptedFiles(unlock, purpose)
  return {
    store: new ConversationStore(conversations, filesFor('conversation persistence')),
    history: new ComposerHistoryStore(history, filesFor('composer history')),
    queue: new ConversationQueueStore(queue, filesFor('queued messages')),
  }
}
