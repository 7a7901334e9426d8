/*
 * Compares where documents were before and after a change, matching them by id, and rewrites the
 * collection paths whose folder is gone. The input collections are left untouched; the second
 * result lists each rewritten path as a line of text.
 */
import { isPathWithin, normalizeFolderPath } from '../shared/memory/folderPaths.ts'
import type { MemoryCollection, MemoryDocument } from '../shared/memory/memoryDocument.ts'

export type PlacedDocument = Pick<MemoryDocument, 'id' | 'path'>

/** Points collections at the folders to which the user moved their documents. */
export function followMovedFolders(
  collections: MemoryCollection[],
  isMissing: (path: string) => boolean,
  before: PlacedDocument[],
  after: PlacedDocument[],
) {
  const pathsAfter = new Map(after.map(({ id, path }) => [id, path]))
  const moved: string[] = []
  const followed = collections.map((collection) => ({
    ...collection,
    paths: collection.paths.map((original) => {
      const path = normalizeFolderPath(original)
      // A folder that still exists is kept, even if all its documents went elsewhere.
      const destination = isMissing(path) && commonDestination(path, before, pathsAfter)
      if (!destination) return path
      moved.push(`${collection.label}: ${path} → ${destination}`)
      return destination
    }),
  }))
  return { collections: followed, moved }
}

/** The one folder that now holds every document of a folder, each at the place it had there. */
function commonDestination(
  folder: string,
  before: PlacedDocument[],
  pathsAfter: Map<string, string>,
) {
  const destinations = new Set<string | undefined>()
  for (const { id, path } of before) {
    if (!isPathWithin(folder, path)) continue
    const tail = path.slice(folder.length)
    const newPath = pathsAfter.get(id)
    // One document that was deleted, renamed or left inside the folder is enough to give up.
    if (!newPath?.endsWith(tail) || isPathWithin(folder, newPath)) return undefined
    // With the folder "Work", "Work/a/b.md" has the tail "/a/b.md"; found again at "Jobs/a/b.md",
    // it yields "Jobs".
    destinations.add(newPath.slice(0, -tail.length))
  }
  // A folder that held no documents gives no destination, and two different ones are ambiguous;
  // either way the collection keeps its path.
  const [destination, ...others] = destinations
  return others.length ? undefined : destination
}
