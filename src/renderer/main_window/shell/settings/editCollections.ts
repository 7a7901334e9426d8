/*
 * Edits the list of memory collections without altering the arrays or records it is given, and
 * turns typed text into folder paths and tags. Adding and removing both take `order` from the
 * place in the list.
 */
import type { MemoryCollection, MemoryKind } from '../../../../shared/memory/memoryDocument.ts'

type Collections = readonly MemoryCollection[]

export function addCollection(collections: Collections): MemoryCollection[] {
  const ids = new Set(collections.map(({ id }) => id))
  // The count alone may lead to an id still in use after a removal, so the number climbs until it
  // is free.
  let number = collections.length + 1
  while (ids.has(`collection-${number}`)) number += 1
  const added: MemoryCollection = {
    id: `collection-${number}`,
    label: 'New collection',
    color: 'cyan',
    semanticRole: 'note',
    paths: ['New collection'],
    matchKinds: [],
    tags: [],
    order: collections.length,
    system: false,
  }
  return [...collections, added]
}

export function removeCollection(collections: Collections, id: string) {
  // Filtering comes first, so that the index in map is the place after the removal.
  return collections
    .filter((collection) => collection.id !== id)
    .map((collection, order) => ({ ...collection, order }))
}

/** A collection that takes in every memory of its role goes on doing so for the new one. */
export function changeRole(collection: MemoryCollection, role: MemoryKind): MemoryCollection {
  const matchKinds = collection.matchKinds.length ? [role] : []
  return { ...collection, semanticRole: role, matchKinds }
}

export function readFolderPaths(text: string) {
  return text
    .split(/[\r\n,]/)
    .map((piece) => piece.trim())
    .filter(Boolean)
}

export function readTags(text: string) {
  // One leading # goes; the second trim turns “# vip” into “vip”.
  return readFolderPaths(text)
    .map((tag) => tag.replace(/^#/, '').trim())
    .filter(Boolean)
}
