import { ProductError } from '../../shared/errors/ProductError.ts'
import type { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import type { DescribedDocument, IndexedDocument } from '../../shared/memory/memoryDocument.ts'
import type { MemoryFolder } from './MemoryFolder.ts'
import type { MemoryIndex } from './MemoryIndex.ts'
import type { MutationHistory } from './MutationHistory.ts'
import { pathKey } from './memoryPaths.ts'

/** What everything that works on the memory of an open workspace shares. */
export interface OpenMemory {
  folder: MemoryFolder
  index: MemoryIndex
  history: MutationHistory
  /** Edits of one document happen one after the other, by its path key. */
  edits: KeyedSerialQueue
  /** Changes that a crash interrupted and that could not be taken back: the documents of each. */
  interruptedChanges: string[][]
  timezone: () => string | undefined
  retentionReader: { read(path: string): Promise<string> }
}

/** Does work while nobody else edits these documents, which are distinct. */
export function editTogether<T>({ edits }: OpenMemory, paths: string[], work: () => Promise<T>) {
  // In one order everywhere: two batches must never wait for each other.
  return paths
    .map(pathKey)
    .sort()
    .reduceRight((inner, key) => () => edits.run(key, inner), work)()
}

/** The document as its file is now. */
export async function readDocumentByPath({ folder, index }: OpenMemory, path: string) {
  const file = await folder.read(path)
  if (file) return index.parse(file)
  throw new ProductError('not-found', 'Memory document not found', { path })
}

/** The document as its file is now; the index only tells where it lies. */
export async function readDocument(memory: OpenMemory, documentId: string) {
  return readDocumentByPath(memory, findDocument(memory, documentId).path)
}

/** The document as it was indexed. */
export function findDocument({ index }: OpenMemory, documentId: string): IndexedDocument {
  const [document, ...copies] = index.documents.withId(documentId)
  if (copies.length) {
    const paths = [document!, ...copies].map(({ path }) => path)
    const message = 'Memory document ID is ambiguous because it is duplicated'
    throw new ProductError('conflict', message, { documentId, paths })
  }
  if (document) return document
  const [owner, ...others] = index.documents.withMergedId(documentId)
  if (others.length)
    throw new ProductError('conflict', 'The consolidated identity has multiple owners.', {
      documentId,
    })
  if (owner) return owner
  throw new ProductError('not-found', 'Memory document not found', { documentId })
}

/** Refuses a change that was made on an older version of the document. */
export function assertExpectedRevision(
  { revision: currentRevision, path }: DescribedDocument,
  expectedRevision: string,
) {
  if (currentRevision === expectedRevision) return
  const message = 'The document changed outside this edit'
  throw new ProductError('conflict', message, { expectedRevision, currentRevision, path })
}
