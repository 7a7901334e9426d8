/*
 * Checks a list of collections and throws at the first broken rule, so a normal return means that
 * all rules held. One pass looks at each entry's id and paths, a second one makes sure that each
 * memory kind has its system collection.
 */
import { ProductError } from '../errors/ProductError.ts'
import { unclassifiedCollectionId } from './classifyMemoryDocument.ts'
import { isUnsafePathSegment, normalizeFolderPath } from './folderPaths.ts'
import { type MemoryCollection, memoryKindSchema } from './memoryDocument.ts'

/** Refuses a list of collections with which the system could not place or find documents. */
export function validateCollections(collections: MemoryCollection[]) {
  const ids = new Set<string>()
  for (const { id, paths } of collections) {
    if (id === unclassifiedCollectionId)
      refuse('Unclassified is reserved for memories that match no collection.')
    if (ids.has(id)) refuse(`Collection ID '${id}' is duplicated.`)
    ids.add(id)
    const outside = paths.find((path) => !staysInside(path))
    if (outside !== undefined)
      refuse(`Collection path '${outside}' must stay inside the workspace.`)
  }
  for (const kind of memoryKindSchema.options) {
    const collection = collections.find(({ id }) => id === kind)
    // A missing collection fails here just like one that is not a system collection or has no
    // path.
    if (!collection?.system || collection.semanticRole !== kind || !collection.paths.length)
      refuse(`The '${kind}' behavioral collection must retain a storage path.`)
  }
}

function staysInside(path: string) {
  // Tested on the path as given: '/x', '\x' and 'C:x' all count as absolute.
  const isAbsolute = /^(?:[\\/]|[a-z]:)/i.test(path)
  const segments = normalizeFolderPath(path).split('/')
  return !isAbsolute && segments[0] !== '.tav' && !segments.some(isUnsafePathSegment)
}

function refuse(message: string): never {
  throw new ProductError('validation-failed', message)
}
