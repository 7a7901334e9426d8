import { writtenMessages } from '../../shared/conversations/writtenMessages.ts'
import { eachInParallel } from '../../shared/eachInParallel.ts'
import type { ConversationDescriptor, ConversationStore } from '../store/ConversationStore.ts'

const keptMs = 5 * 60_000
/** No text that can be searched for holds it, so no match reaches from one message to the next. */
const separator = '\0'

/**
 * What was said in the conversations, in lower case, for searching. It is kept for some minutes: who
 * searches types on, and reading thousands of files takes a second.
 */
export class ConversationTexts {
  #store: Pick<ConversationStore, 'load'>
  /** By statistics, of which a conversation has others as soon as something new was said. */
  #texts = new WeakMap<ConversationDescriptor['statistics'], string>()
  #forgetting: NodeJS.Timeout | undefined

  constructor(store: Pick<ConversationStore, 'load'>) {
    this.#store = store
  }

  /**
   * Reads what is not known yet. Answers which conversations hold the text in a message, and not all
   * of them after a cancel.
   */
  async search(conversations: ConversationDescriptor[], text: string, signal: AbortSignal) {
    const unread = conversations.filter(({ statistics }) => !this.#texts.has(statistics))
    await eachInParallel(
      unread,
      async (conversation) => {
        if (signal.aborted) return
        this.#texts.set(conversation.statistics, await this.#read(conversation))
      },
      12,
    )
    clearTimeout(this.#forgetting)
    this.#forgetting = setTimeout(() => {
      this.#texts = new WeakMap()
    }, keptMs).unref()
    return conversations.filter(({ statistics }) => this.#texts.get(statistics)?.includes(text))
  }

  async #read({ metadata: { workspaceId, conversationId } }: ConversationDescriptor) {
    const events = (await this.#store.load(workspaceId, conversationId))?.events ?? []
    const texts = writtenMessages(events).map(({ text }) => text)
    return texts.join(separator).toLocaleLowerCase()
  }
}
