import type { RepairReceipt } from '../../shared/records/memoryHealth.ts'

/**
 * A document that a repair has changed, and whose present state stems from a later repair. `revisions`
 * are those of all documents, by their paths.
 */
export function findOverwritten(
  repair: RepairReceipt,
  later: RepairReceipt,
  revisions: ReadonlyMap<string, string>,
) {
  if (Date.parse(later.occurredAt) <= Date.parse(repair.occurredAt)) return undefined
  const ends = endsOf(later)
  return [...endsOf(repair)].find(([path, revision]) => {
    const present = revisions.get(path) ?? null
    return revision !== present && ends.has(path) && ends.get(path) === present
  })?.[0]
}

/** What a repair has left at each path; null where there was no document any more. */
function endsOf({ mutations }: RepairReceipt) {
  const ends = new Map<string, string | null>()
  for (const { affectedPaths, afterRevision } of mutations)
    for (const path of affectedPaths)
      ends.set(path, path === affectedPaths.at(-1) ? afterRevision : null)
  return ends
}
