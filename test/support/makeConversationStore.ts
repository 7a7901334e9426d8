import { ConversationStore } from '../../src/conversations/store/ConversationStore.ts'

/** A store of conversations for one test. */
export function makeConversationStore() {
  return new ConversationStore()
}
