/** Does the work for every item, many at a time, and gives the results in the items' order. */
export async function inParallel<Item, Result>(
  items: Item[],
  work: (item: Item) => Promise<Result>,
  limit = 32,
) {
  const results: Result[] = []
  let next = 0
  const workThrough = async () => {
    while (next < items.length) {
      const index = next++
      results[index] = await work(items[index]!)
    }
  }
  try {
    await Promise.all(Array.from({ length: limit }, workThrough))
    return results
  } finally {
    // After a failure nobody waits for the rest.
    next = items.length
  }
}
