import { compareTexts } from '../../shared/compareTexts.ts'
import { recordStorageFailure } from '../../shared/diagnostics/recordStorageFailure.ts'
import { isSourceNote } from '../../shared/memory/documentRoles.ts'
import type { IndexedDocument, MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { LongWork } from '../../shared/node/LongWork.ts'
import type { DocumentChanges, DocumentTable } from './DocumentTable.ts'
import { pathKey } from './memoryPaths.ts'
import { type SearchField, searchFields, searchFieldWeights } from './searchFields.ts'
import { WordIndex } from './WordIndex.ts'
import type { WordsFile } from './WordsFile.ts'

/** A window that opens shows its list of documents first, which takes some seconds on a busy computer. */
const restMs = 4000

/** After so long without a search, the words are only in their file. */
const patienceMs = 60_000

/** So many documents can be learned while somebody waits for a search. */
const fewDocuments = 50

/** Gives the whole documents by the batch, and leaves out those that cannot be read. */
type ReadWhole = (documents: IndexedDocument[]) => AsyncIterable<MemoryDocument[]>

/**
 * Finds documents by their words. To learn those of a large memory takes a while, so it happens beside
 * everything else, and only searches wait for it. With a file to keep them in, they take no memory
 * while nobody searches.
 */
export class DocumentWords {
  #table: DocumentTable
  #read: ReadWhole
  #file: WordsFile | undefined
  /** Nothing while the words are only in their file. */
  #index: WordIndex<SearchField> | undefined
  /** In which revision each document was learned. */
  #revisions = new Map<string, string>()
  /** What has yet to be learned, once there is an index. */
  #changes: DocumentChanges = new Map()
  /** How many documents have changed since the file was written. */
  #unsaved = 0
  #isLearning = false
  #learned = Promise.resolve()
  #endRest = () => {}
  #patience: NodeJS.Timeout | undefined

  constructor(table: DocumentTable, read: ReadWhole, file?: WordsFile) {
    this.#table = table
    this.#read = read
    this.#file = file
  }

  /** The documents that have words of the text, best first, made as far as they are wanted. */
  async search(text: string) {
    this.#keepAwhile()
    // Also another try for what could not be read before.
    if (!this.#isLearning && (!this.#index || this.#changes.size)) this.#learned = this.#learnAll()
    this.#endRest()
    await this.#learned
    return this.#search(this.#index!, text)
  }

  learn(changes: DocumentChanges) {
    for (const [key, document] of changes) {
      const mayBeKnown = this.#isLearning || this.#index?.has(key)
      // No search gives notes about sources, and a library brings thousands of long ones.
      if (document && isSourceNote(document) && !mayBeKnown) continue
      this.#unsaved += 1
      // Without an index, the next one finds out itself what has changed.
      if (this.#index) this.#changes.set(key, document)
    }
    const isDue = this.#changes.size > 0 || this.#unsaved > fewDocuments
    if (isDue && !this.#isLearning) this.#learned = this.#learnAll()
  }

  async #learnAll() {
    this.#isLearning = true
    await new Promise<void>((resolve) => {
      this.#endRest = resolve
      setTimeout(resolve, restMs).unref()
    })
    this.#keepAwhile()
    const index = this.#index ?? (await this.#makeIndex())
    const waiting: DocumentChanges = new Map()
    // This also comes to what changes meanwhile.
    while (this.#changes.size) {
      for (const [key, document] of this.#changes) waiting.set(key, document)
      this.#changes.clear()
      // Documents that search does not find are better than none at all.
      await this.#learnTexts(index, waiting).catch(recordStorageFailure)
      await this.#learnNames(index, waiting)
    }
    this.#changes = waiting
    this.#isLearning = false
    this.#keepAwhile()
  }

  /** Takes what the file has, and finds out which documents have changed since. */
  async #makeIndex() {
    const found = await this.#file?.read()
    const stillHere = found?.revisions.filter(([key]) => this.#table.withKey(key)) ?? []
    // Those of another workspace take longer to remove than it takes to begin anew.
    const kept = found && stillHere.length > found.revisions.length / 2 ? found : undefined
    const index = new WordIndex<SearchField>(searchFieldWeights, kept?.words)
    this.#index = index
    this.#revisions = new Map(kept?.revisions)
    for (const [key, document] of this.#table.entries()) {
      if (this.#revisions.get(key) === document.revision) continue
      if (index.has(key) || !isSourceNote(document)) this.#changes.set(key, document)
    }
    for (const key of this.#revisions.keys())
      if (!this.#table.withKey(key)) this.#changes.set(key, undefined)
    this.#unsaved = this.#changes.size
    return index
  }

  /** Leaves the changes whose documents cannot be read now. */
  async #learnTexts(index: WordIndex<SearchField>, changes: DocumentChanges) {
    const documents: IndexedDocument[] = []
    const work = new LongWork()
    for (const [key, document] of changes) {
      if (work.isPauseDue) await work.pause()
      if (document && !isSourceNote(document)) documents.push(document)
      else {
        index.delete(key)
        this.#revisions.delete(key)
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
        index.set(key, searchFields(document))
        this.#revisions.set(key, document.revision)
        changes.delete(key)
      }
    }
  }

  /** Lets documents that cannot be read now be found by what is known of them. */
  async #learnNames(index: WordIndex<SearchField>, changes: DocumentChanges) {
    const work = new LongWork()
    for (const [key, document] of changes) {
      if (work.isPauseDue) await work.pause()
      if (document && !index.has(key))
        index.set(key, searchFields({ ...document, markdown: document.preview }))
    }
  }

  #keepAwhile() {
    clearTimeout(this.#patience)
    const letGo = () => void this.#letGo().catch(recordStorageFailure)
    this.#patience = setTimeout(letGo, patienceMs).unref()
  }

  /** Leaves the words to their file, unless somebody needs them meanwhile. */
  async #letGo() {
    if (!this.#file || !this.#index || this.#isLearning) return
    const patience = this.#patience
    if (this.#unsaved > fewDocuments) {
      const saved = this.#unsaved
      await this.#file.write({ words: this.#index.content, revisions: [...this.#revisions] })
      this.#unsaved -= saved
    }
    if (patience !== this.#patience) return
    this.#index.clear()
    this.#index = undefined
    this.#revisions = new Map()
    this.#changes.clear()
  }

  *#search(index: WordIndex<SearchField>, text: string) {
    for (const { id, score, fields } of index.search(text)) {
      const document = this.#table.withKey(id)
      if (document) yield { document, score, fields }
    }
  }
}
