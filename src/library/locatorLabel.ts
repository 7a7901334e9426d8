import type { ContentLocator } from '../shared/records/library.ts'

/** Where in a document a piece lies, in words. */
export function locatorLabel(locator: ContentLocator) {
  switch (locator.kind) {
    case 'page':
      return `page ${locator.page}`
    case 'slide':
      return `slide ${locator.slide}`
    case 'sheet-cell':
      return `${locator.sheet}!${locator.cell}`
    case 'line-range':
      return `lines ${locator.start}-${locator.end}`
    case 'section':
      return `section ${locator.section}`
    case 'image':
      return `image ${locator.image}`
    case 'time-range':
      return `${locator.startMs}-${locator.endMs} ms`
    case 'whole-document':
      return 'whole document'
  }
}
