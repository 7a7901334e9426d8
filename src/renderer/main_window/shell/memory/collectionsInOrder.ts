/*
 * Sorts into a new array by `order`, and by label where two are equal.
 */
import type { MemoryCollection } from '../../../../shared/memory/memoryDocument.ts'

/** As the user arranged them. */
export function collectionsInOrder(collections: MemoryCollection[]) {
  return collections.toSorted((a, b) => a.order - b.order || a.label.localeCompare(b.label))
}
