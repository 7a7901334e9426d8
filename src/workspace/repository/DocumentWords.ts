import { recordStorageFailure } from '../../shared/diagnostics/recordStorageFailure.ts'
import { isSourceNote } from '../../shared/memory/documentRoles.ts'
import { LongWork } from '../../shared/node/LongWork.ts'
import type { DocumentChanges, DocumentTable } from './DocumentTable.ts'
import { type SearchField, searchFields, searchFieldWeights } from './searchFields.ts'
import { WordIndex } from './WordIndex.ts'

/** A window that opens shows its list of documents first, which takes some seconds on a busy computer. */
const restMs = 4000

/**
 * Finds documents by their words. To learn those of a large memory takes a while, so it happens beside
 * everything else, and only searches wait for it.
 */
export class DocumentWords {
  #table: DocumentTable
  #index = new WordIndex<SearchField>(searchFieldWeights)
  /** What has yet to be learned. */
  #changes: DocumentChanges = new Map()
  #isLearning = false
  #learned = Promise.resolve()
  #endRest = () => {}

  constructor(table: DocumentTable) {
    this.#table = table
  }

  /** The documents that have words of the text, best first, made as far as they are wanted. */
  async search(text: string) {
    this.#endRest()
    await this.#learned
    return this.#search(text)
  }

  learn(changes: DocumentChanges) {
    for (const [key, document] of changes) this.#changes.set(key, document)
    if (!this.#isLearning) this.#learned = this.#learnAll()
  }

  async #learnAll() {
    this.#isLearning = true
    try {
      await new Promise<void>((resolve) => {
        this.#endRest = resolve
        setTimeout(resolve, restMs).unref()
      })
      const work = new LongWork()
      // This also comes to what changes meanwhile.
      for (const key of this.#changes.keys()) {
        if (work.isPauseDue) await work.pause()
        const document = this.#changes.get(key)
        this.#changes.delete(key)
        // No search gives notes about sources, and a library brings thousands of long ones.
        if (document && !isSourceNote(document)) this.#index.set(key, searchFields(document))
        else this.#index.delete(key)
      }
    } catch (failure) {
      // Documents that search does not find are better than none at all.
      recordStorageFailure(failure)
    } finally {
      this.#isLearning = false
    }
  }

  *#search(text: string) {
    for (const { id, score, fields } of this.#index.search(text)) {
      const document = this.#table.withKey(id)
      if (document) yield { document, score, fields }
    }
  }
}
