import { inParallel } from '../../shared/inParallel.ts'

/**
 * Does the work for all items side by side, since the disk takes its time for each file. A failure
 * keeps the others from beginning, and is thrown only when nothing is under way any more: whoever
 * takes them back begins then.
 */
export async function forAll<Item>(items: Item[], work: (item: Item) => Promise<unknown>) {
  const failures: unknown[] = []
  const unlessFailed = async (item: Item) => {
    if (!failures.length) await work(item).catch((failure) => failures.push(failure))
  }
  await inParallel(items, unlessFailed, 16)
  if (failures.length) throw failures[0]
}
