import { compareTexts } from '../../shared/compareTexts.ts'
import { recordStorageFailure } from '../../shared/diagnostics/recordStorageFailure.ts'
import { isSourceNote } from '../../shared/memory/documentRoles.ts'
import type { IndexedDocument, MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { LongWork } from '../../shared/node/LongWork.ts'
import type { DocumentChanges, DocumentTable } from './DocumentTable.ts'
import { pathKey } from './memoryPaths.ts'
import { type SearchField, searchFields, searchFieldWeights } from './searchFields.ts'
import { WordIndex } from './WordIndex.ts'

/** A window that opens shows its list of documents first, which takes some seconds on a busy computer. */
const restMs = 4000

/** Gives the whole documents by the batch, and leaves out those that cannot be read. */
type ReadWhole = (documents: IndexedDocument[]) => AsyncIterable<MemoryDocument[]>

/**
 * Finds documents by their words. To learn those of a large memory takes a while, so it happens beside
 * everything else, and only searches wait for it.
 */
export class DocumentWords {
  #table: DocumentTable
  #read: ReadWhole
  #index = new WordIndex<SearchField>(searchFieldWeights)
  /** What has yet to be learned. */
  #changes: DocumentChanges = new Map()
  #isLearning = false
  #learned = Promise.resolve()
  #endRest = () => {}

  constructor(table: DocumentTable, read: ReadWhole) {
    this.#table = table
    this.#read = read
  }

  /** The documents that have words of the text, best first, made as far as they are wanted. */
  async search(text: string) {
    // Another try for what could not be read before.
    if (this.#changes.size) this.learn(new Map())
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
    await new Promise<void>((resolve) => {
      this.#endRest = resolve
      setTimeout(resolve, restMs).unref()
    })
    const waiting: DocumentChanges = new Map()
    // This also comes to what changes meanwhile.
    while (this.#changes.size) {
      for (const [key, document] of this.#changes) waiting.set(key, document)
      this.#changes.clear()
      // Documents that search does not find are better than none at all.
      await this.#learnTexts(waiting).catch(recordStorageFailure)
      await this.#learnNames(waiting)
    }
    this.#changes = waiting
    this.#isLearning = false
  }

  /** Leaves the changes whose documents cannot be read now. */
  async #learnTexts(changes: DocumentChanges) {
    const documents: IndexedDocument[] = []
    const work = new LongWork()
    for (const [key, document] of changes) {
      if (work.isPauseDue) await work.pause()
      // No search gives notes about sources, and a library brings thousands of long ones.
      if (document && !isSourceNote(document)) documents.push(document)
      else {
        this.#index.delete(key)
        changes.delete(key)
      }
    }
    if (!documents.length) return
    // Of equally good ones, a search gives first what was learned first, and so it is at each start.
    documents.sort((a, b) => compareTexts(a.path, b.path))
    for await (const batch of this.#read(documents)) {
      for (const document of batch) {
        if (work.isPauseDue) await work.pause()
        const key = pathKey(document.path)
        this.#index.set(key, searchFields(document))
        changes.delete(key)
      }
    }
  }

  /** Lets documents that cannot be read now be found by what is known of them. */
  async #learnNames(changes: DocumentChanges) {
    const work = new LongWork()
    for (const [key, document] of changes) {
      if (work.isPauseDue) await work.pause()
      if (document && !this.#index.has(key))
        this.#index.set(key, searchFields({ ...document, markdown: document.preview }))
    }
  }

  *#search(text: string) {
    for (const { id, score, fields } of this.#index.search(text)) {
      const document = this.#table.withKey(id)
      if (document) yield { document, score, fields }
    }
  }
}
