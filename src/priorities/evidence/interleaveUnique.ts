/**
 * The first of every list, then the second of every list, up to `limit` different ones. A later one
 * with the same key takes the place of the earlier.
 */
export function interleaveUnique<Item>(
  lists: Item[][],
  limit: number,
  keyOf: (item: Item) => string,
): Item[] {
  const found = new Map<string, Item>()
  const longest = Math.max(0, ...lists.map(({ length }) => length))
  for (let index = 0; index < longest; index++) {
    for (const list of lists) {
      const item = list[index]
      if (item !== undefined) found.set(keyOf(item), item)
      if (found.size === limit) return [...found.values()]
    }
  }
  return [...found.values()]
}
