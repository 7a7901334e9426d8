/** The items in lists of this length, the last one with what is left. */
export function chunksOf<Item>(items: readonly Item[], size: number) {
  const chunks: Item[][] = []
  for (let start = 0; start < items.length; start += size) {
    chunks.push(items.slice(start, start + size))
  }
  return chunks
}
