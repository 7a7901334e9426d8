/** The cursor of a page is the number of items before it; any other text begins anew. */
export function pageOf<T>(items: T[], cursor: string | null, limit: number) {
  const start = cursor && /^\d+$/.test(cursor) ? Number(cursor) : 0
  const end = start + limit
  return {
    items: items.slice(start, end),
    nextCursor: end < items.length ? String(end) : null,
  }
}
