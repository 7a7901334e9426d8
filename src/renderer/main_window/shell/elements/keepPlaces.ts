/** Rows that stand together, below a heading of their own. */
export interface RowGroup<Item> {
  name: string
  items: readonly Item[]
}

/**
 * The rows as they were when the user came to the list, each as it is now. What has left stays as it
 * was last known, and what has come waits: either would put another row under the pointer.
 * @param others Where a row may be found that has left the list, such as the completed tasks.
 */
export function keepPlaces<Item>(
  held: readonly RowGroup<Item>[],
  present: readonly RowGroup<Item>[],
  others: readonly Item[],
  idOf: (item: Item) => string,
): RowGroup<Item>[] {
  const known = new Map(
    [...others, ...present.flatMap(({ items }) => items)].map((item) => [idOf(item), item]),
  )
  return held.map(({ name, items }) => ({
    name,
    items: items.map((item) => known.get(idOf(item)) ?? item),
  }))
}
