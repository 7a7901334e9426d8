import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import type { DocumentChanges, DocumentTable } from './DocumentTable.ts'
import { LongWork } from './LongWork.ts'
import { type SearchField, searchFields, searchFieldWeights } from './searchFields.ts'
import { WordIndex } from './WordIndex.ts'

/**
 * Finds documents by their words. To learn those of a large memory takes a while, so it happens beside
 * everything else, and only searches wait for it.
 */
export class DocumentWords {
  #table: DocumentTable
  #index = new WordIndex<SearchField>(searchFieldWeights)
  /** By key, the documents that have yet to be learned and what is known in place of each. */
  #changed = new Map<string, { known?: MemoryDocument; present?: MemoryDocument }>()
  #isLearning = false
  #learned = Promise.resolve()

  constructor(table: DocumentTable) {
    this.#table = table
  }

  /** The documents that have words of the text, best first, made as far as they are wanted. */
  async search(text: string) {
    await this.#learned
    return this.#search(text)
  }

  /** To be told of changes before the table takes them in. */
  learnChanged(changes: DocumentChanges) {
    for (const [key, present] of changes) {
      const known = this.#changed.has(key) ? this.#changed.get(key)!.known : this.#table.get(key)
      this.#changed.set(key, { known, present })
    }
    if (!this.#isLearning) this.#learned = this.#learn()
  }

  async #learn() {
    this.#isLearning = true
    try {
      const work = new LongWork()
      // This also comes to what changes meanwhile.
      for (const key of this.#changed.keys()) {
        if (work.isPauseDue) await work.pause()
        const { known, present } = this.#changed.get(key)!
        this.#changed.delete(key)
        if (known?.revision === present?.revision && known?.path === present?.path) continue
        if (known) this.#index.remove(key, searchFields(known))
        if (present) this.#index.add(key, searchFields(present))
      }
    } catch (failure) {
      // Documents that search does not find are better than none at all.
      diagnostics.capture('storage.failed', failure, { stage: 'storage', outcome: 'failed' })
    } finally {
      this.#isLearning = false
    }
  }

  *#search(text: string) {
    for (const { id, score, fields } of this.#index.search(text)) {
      const document = this.#table.get(id)
      if (document) yield { document, score, fields }
    }
  }
}
