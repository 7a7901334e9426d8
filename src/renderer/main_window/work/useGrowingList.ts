import { useState } from 'react'
import { useRefreshed } from '../shell/state/useRefreshed.ts'

interface Page<Row> {
  items: Row[]
  nextCursor: string | null
}

const pageSize = 50

/**
 * A list that the user reads on page by page. A refresh reads as much of it as is shown, so that nobody
 * is thrown back to its beginning.
 * @param most How many rows one request may ask for.
 */
export function useGrowingList<Row>(
  name: string | null,
  readPage: (cursor: string | null, limit: number) => Promise<Page<Row>>,
  most: number,
) {
  const [wanted, setWanted] = useState(pageSize)
  const read = async () => {
    const count = Math.max(wanted, shown)
    const page = await readPage(null, Math.min(count, most))
    while (page.nextCursor && page.items.length < count) {
      const next = await readPage(page.nextCursor, Math.min(count - page.items.length, most))
      page.items = [...page.items, ...next.items]
      page.nextCursor = next.nextCursor
    }
    return page
  }
  const list = useRefreshed<Page<Row>>(name, read, {
    // A long list is much to read, and who is far down in it looks at what has long been over.
    stateIntervalMs: wanted > 2 * pageSize ? 10_000 : 1000,
    revision: String(wanted),
  })
  const shown = list.value?.items.length ?? 0
  const hasMore = Boolean(list.value?.nextCursor)
  return {
    ...list,
    rows: list.value?.items ?? [],
    hasMore,
    isGrowing: hasMore && wanted > shown && !list.failure,
    /** Names what is loaded: another one brings new rows at the end. */
    pages: Math.ceil(shown / pageSize),
    loadMore() {
      if (wanted > shown) list.refresh()
      else setWanted(shown + pageSize)
    },
  }
}
