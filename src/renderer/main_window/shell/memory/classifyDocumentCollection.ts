/*
 * Classifies a document and remembers its last result. That result is reused only while the
 * document, the collections and the folders are the very same objects, so a change made in place
 * goes unnoticed; whoever changes one of them must hand over a new object.
 */
import {
  classifyMemoryDocument,
  type MemoryClassification,
  type MemoryFolders,
} from '../../../../shared/memory/classifyMemoryDocument.ts'
import type { MemoryCollection, MemorySummary } from '../../../../shared/memory/memoryDocument.ts'

interface Known {
  collections: MemoryCollection[]
  folders: MemoryFolders
  classification: MemoryClassification
}

// Every memory page classifies the whole list; ten thousand documents would be felt each time.
const known = new WeakMap<MemorySummary, Known>()

export function classifyDocumentCollection(
  document: MemorySummary,
  collections: MemoryCollection[],
  folders: MemoryFolders,
) {
  const last = known.get(document)
  if (last?.collections === collections && last.folders === folders) return last.classification
  const classification = classifyMemoryDocument(document, collections, folders)
  known.set(document, { collections, folders, classification })
  return classification
}
