/** One page of a list. Its cursor is the number of items before it. */
export function pageOf<T>(items: T[], cursor: string | null, limit: number) {
  const start = parseListCursor(cursor)
  const end = start + limit
  return {
    items: items.slice(start, end),
    nextCursor: end < items.length ? String(end) : null,
  }
}

/** How many items to skip. What can't be a cursor begins anew. */
function parseListCursor(cursor: string | null) {
  const offset = Number(cursor)
  return Number.isSafeInteger(offset) && offset >= 0 ? offset : 0
}
