/*
 * Gathers the neighbours of one document in both directions. The index resolves its outgoing links
 * and gives its backlinks, a map merges the two by document, and the texts are read last, in
 * parallel, so a neighbour linked in several ways is read once.
 */
import { inParallel } from '../../shared/inParallel.ts'
import type {
  IndexedDocument,
  MemoryDocument,
  MemoryRelationshipItem,
} from '../../shared/memory/memoryDocument.ts'
import type { MemoryIndex } from './MemoryIndex.ts'

type Direction = MemoryRelationshipItem['directions'][number]

export interface RelatedDocuments {
  source: MemoryDocument
  items: { document: MemoryDocument; directions: Direction[] }[]
  unresolvedOutgoingLinks: string[]
}

/** The documents that the source links to and those that link to it. */
export async function listRelationships(
  index: MemoryIndex,
  source: MemoryDocument,
  read: (document: IndexedDocument) => Promise<MemoryDocument>,
): Promise<RelatedDocuments> {
  const backlinks = await index.links.backlinks(source)
  // Keyed by the object itself, so the merge needs the index to hand out the same object for one
  // document.
  const directions = new Map<IndexedDocument, Direction[]>()
  const unresolved = new Set<string>()
  for (const link of source.links) {
    const target = index.links.resolve(link, source)
    if (!target) unresolved.add(link)
    else if (target.id !== source.id) directions.set(target, ['outgoing'])
  }
  for (const document of backlinks) {
    // A document that is linked both ways gets ['outgoing', 'backlink'].
    if (document.id !== source.id)
      directions.set(document, [...(directions.get(document) ?? []), 'backlink'])
  }
  const items = await inParallel([...directions], async ([document, directions]) => ({
    document: await read(document),
    directions,
  }))
  // The id decides between equal titles.
  items.sort(
    ({ document: a }, { document: b }) =>
      a.title.localeCompare(b.title) || a.id.localeCompare(b.id),
  )
  return { source, items, unresolvedOutgoingLinks: [...unresolved].sort() }
}
