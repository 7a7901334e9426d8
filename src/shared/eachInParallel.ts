/**
 * Does the work for all items, several at a time. After a failure no further item is taken, and
 * none is still being worked on when the caller learns of it.
 */
export async function eachInParallel<Item>(
  items: Iterable<Item> | AsyncIterable<Item>,
  work: (item: Item) => Promise<void>,
  limit = 64,
) {
  // Shared by all: the loop that fails closes it, and so ends the others.
  const remaining = shareItems(items)
  const workThrough = async () => {
    for await (const item of remaining) await work(item)
  }
  const results = await Promise.allSettled(Array.from({ length: limit }, workThrough))
  for (const result of results) if (result.status === 'rejected') throw result.reason
}

async function* shareItems<Item>(items: Iterable<Item> | AsyncIterable<Item>) {
  yield* items
}
