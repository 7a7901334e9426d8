import { ProductError } from '../../shared/errors/ProductError.ts'

/** Keeps a message from starting on a history that an import or its undo is just rewriting. */
export class HistoryChangeGuard {
  #revisions = new Map<string, number>()
  #active = new Set<string>()

  revision(workspaceId: string) {
    return this.#revisions.get(workspaceId) ?? 0
  }

  /** Fails while a guarded change runs, and when one has begun since the expected revision. */
  assertUnchanged(workspaceId: string, expectedRevision = this.revision(workspaceId)) {
    if (this.#active.has(workspaceId) || this.revision(workspaceId) !== expectedRevision) {
      throw new ProductError(
        'conflict',
        'Conversation history is being updated or changed while this message was preparing. Try again after the import finishes.',
      )
    }
  }

  async run<T>(workspaceId: string, work: () => Promise<T>) {
    this.assertUnchanged(workspaceId)
    this.#active.add(workspaceId)
    this.#revisions.set(workspaceId, this.revision(workspaceId) + 1)
    try {
      return await work()
    } finally {
      this.#active.delete(workspaceId)
    }
  }
}
