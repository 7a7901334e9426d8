/*
 * Builds four stores on a single unlock function, each with its own folder and its own words for
 * the message that tells what fails without a key.
 */
import type { DesktopEncryption } from '../../platform/Desktop.ts'
import { ComposerHistoryStore } from './ComposerHistoryStore.ts'
import { ConversationQueueStore } from './ConversationQueueStore.ts'
import { ConversationStore } from './ConversationStore.ts'
import { EncryptedFiles, unlockFor } from './EncryptedFiles.ts'
import { UnsentMessageStore } from './UnsentMessageStore.ts'

/** The stores in the user data folder that share one key. */
export function openConversationStores(
  encryption: DesktopEncryption,
  userData: (name: string) => string,
) {
  const conversations = userData('conversations')
  const history = userData('composer-history')
  const queue = userData('conversation-queue')
  const unsent = userData('unsent-messages')
  // The folder of each store has to be in this list. One .enc file in any of them makes the check
  // in unlockFor answer false, and files in a folder left out would not count.
  const unlock = unlockFor(encryption, [conversations, history, queue, unsent])
  const filesFor = (purpose: string) => new EncryptedFiles(unlock, purpose)
  return {
    store: new ConversationStore(conversations, filesFor('conversation persistence')),
    history: new ComposerHistoryStore(history, filesFor('composer history')),
    queue: new ConversationQueueStore(queue, filesFor('queued messages')),
    unsent: new UnsentMessageStore(unsent, filesFor('unsent messages')),
  }
}
