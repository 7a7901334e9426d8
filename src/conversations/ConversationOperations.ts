import { KeyedSerialQueue } from '../shared/KeyedSerialQueue.ts'

/**
 * The turns of those who read a conversation and then change it by what they read: without them a
 * new title or a read mark would be lost to whoever writes last. The store's own methods need none.
 */
export class ConversationOperations {
  #turns = new KeyedSerialQueue()
  #pending = new Map<string, Set<Promise<unknown>>>()

  /** Must not be called from within an operation on the same conversation: it would wait for itself. */
  async runConversationOperation<T>(
    workspaceId: string,
    conversationId: string,
    operation: () => T | Promise<T>,
  ): Promise<T> {
    const pending = this.#pending.get(workspaceId) ?? new Set()
    this.#pending.set(workspaceId, pending)
    const result = this.#turns.run(JSON.stringify([workspaceId, conversationId]), operation)
    pending.add(result)
    try {
      return await result
    } finally {
      pending.delete(result)
    }
  }

  /**
   * For whatever changes all conversations, and for the first record of a new one: slipping in
   * between, it would be the only one to miss the change.
   */
  runWorkspaceOperation<T>(operation: () => T | Promise<T>) {
    return this.#turns.run('workspace', operation)
  }

  /** Resolves once all operations on the workspace's conversations that wait now have ended. */
  async waitForConversationOperations(workspaceId: string) {
    await Promise.allSettled(this.#pending.get(workspaceId) ?? [])
  }
}
