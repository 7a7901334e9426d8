import { chunksOf } from '../../shared/chunksOf.ts'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { mostInBatch } from './parseReviewOutput.ts'

export interface DocumentGroup {
  documents: MemoryDocument[]
  /** Groups with a key in common hold documents that are linked. */
  keys: string[]
}

/** Puts documents that are linked beside each other, so that they are judged in one view. */
export function groupLinkedDocuments(documents: MemoryDocument[]): DocumentGroup[] {
  let groups: { documents: MemoryDocument[]; names: Set<string> }[] = []
  for (const document of documents) {
    const names = linkNames(document)
    const related = groups.filter((group) => names.some((name) => group.names.has(name)))
    const group = related[0] ?? { documents: [], names: new Set() }
    const absorbed = related.slice(1)
    if (!related.length) groups.push(group)
    else groups = groups.filter((other) => !absorbed.includes(other))
    for (const other of absorbed) {
      group.documents.push(...other.documents)
      for (const name of other.names) group.names.add(name)
    }
    group.documents.push(document)
    for (const name of names) group.names.add(name)
  }

  const ordered = groups.flatMap((group, index) =>
    group.documents.map((document) => ({ document, key: String(index) })),
  )
  return chunksOf(ordered, mostInBatch).map((chunk) => ({
    documents: chunk.map(({ document }) => document),
    keys: [...new Set(chunk.map(({ key }) => key))],
  }))
}

/** The names by which documents lead to each other. */
function linkNames({ id, path, links }: MemoryDocument) {
  const names = [id, path, path.slice(path.lastIndexOf('/') + 1), ...links].map((link) =>
    link
      .replace(/^\[\[|\]\]$/g, '')
      .replace(/[|#].*$/s, '')
      .replace(/\.md$/i, '')
      .trim()
      .toLowerCase(),
  )
  return names.filter(Boolean)
}
