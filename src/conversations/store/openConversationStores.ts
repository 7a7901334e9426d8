import { join } from 'node:path'
import type { DesktopEncryption } from '../../platform/Desktop.ts'
import { ComposerHistoryStore } from './ComposerHistoryStore.ts'
import { ConversationQueueStore } from './ConversationQueueStore.ts'
import { ConversationStore } from './ConversationStore.ts'
import { EncryptedFiles, unlockFor } from './EncryptedFiles.ts'

/** The three stores below the user data folder that share one key. */
export function openConversationStores(userData: string, encryption: DesktopEncryption) {
  const conversations = join(userData, 'conversations')
  const history = join(userData, 'composer-history')
  const queue = join(userData, 'conversation-queue')
  const unlock = unlockFor(encryption, [conversations, history, queue])
  const filesFor = (purpose: string) => new EncryptedFiles(unlock, purpose)
  return {
    conversations: new ConversationStore(conversations, filesFor('conversation persistence')),
    history: new ComposerHistoryStore(history, filesFor('composer history')),
    queue: new ConversationQueueStore(queue, filesFor('queued messages')),
  }
}
