import type { LibraryItem, LibraryQuery } from '../../shared/records/library.ts'
import type { LibraryCatalog } from './LibraryCatalog.ts'

/** More, and the model would have no room left for its work. */
const longestAnswer = 50_000
/** A logo may have come in with hundreds of folders. */
const mostOrigins = 3

/** The catalog with answers that a model can take. Whatever is cut off begins the next page. */
export function libraryForModel(catalog: Pick<LibraryCatalog, 'get' | 'query' | 'read'>) {
  return {
    get: (itemId: string) => catalog.get(itemId),
    query(query: LibraryQuery) {
      const page = catalog.query(query)
      const items = beginningOf(page.items.map(withoutOldOrigins))
      const isCut = items.length < page.items.length
      return { ...page, items, nextOffset: isCut ? query.offset + items.length : page.nextOffset }
    },
    async read(itemId: string, offset: number, limit: number) {
      const detail = await catalog.read(itemId, offset, limit)
      const { segments, citations } = detail
      const pieces = beginningOf(
        segments.map((segment, index) => ({ segment, citation: citations[index]! })),
      )
      const isCut = pieces.length < segments.length
      return {
        ...detail,
        item: withoutOldOrigins(detail.item),
        segments: pieces.map(({ segment }) => segment),
        citations: pieces.map(({ citation }) => citation),
        nextOffset: isCut ? offset + pieces.length : detail.nextOffset,
      }
    },
  }
}

function withoutOldOrigins(item: LibraryItem) {
  return { ...item, provenance: item.provenance.slice(-mostOrigins) }
}

function beginningOf<Entry>(entries: Entry[]) {
  let length = 0
  const tooMany = entries.findIndex((entry) => {
    length += JSON.stringify(entry).length
    return length > longestAnswer
  })
  return tooMany < 0 ? entries : entries.slice(0, Math.max(1, tooMany))
}
