/*
 * Turns what is known of a document into short words for the screen: its title, its type, the
 * place of a passage in it, and why it shows no text. The functions work on their arguments alone
 * and don't read the document.
 */
import type { ContentLocator, ExtractionStatus } from '../../../../shared/records/library.ts'

/**
 * Cuts one ending of up to 12 characters: “report.final.pdf” becomes “report.final”. A name that
 * is nothing but an ending, such as “.env”, becomes empty.
 */
export const documentTitleWithoutExtension = (displayName: string) =>
  displayName.replace(/\.[^.]{1,12}$/, '')

/** The type of a document in a word. */
export function documentKindLabel(mediaType: string, relativePath: string) {
  // Up to 8 characters count as an ending, so “notes.markdown” gives MARKDOWN, while a longer one
  // falls back to the media type.
  const ending = /\.([^.]{1,8})$/.exec(relativePath)?.[1]
  if (ending) return ending.toUpperCase()
  const names: Record<string, string> = { image: 'Image', audio: 'Audio', video: 'Video' }
  return names[mediaType.split('/')[0]!] ?? 'Document'
}

/** Where in its document a piece of text stands. */
export function locatorDisplayLabel(locator: ContentLocator) {
  switch (locator.kind) {
    case 'page':
      return `Page ${locator.page}`
    case 'slide':
      return `Slide ${locator.slide}`
    case 'sheet-cell':
      return `${locator.sheet} · ${locator.cell}`
    case 'line-range':
      return `Lines ${locator.start}–${locator.end}`
    case 'section':
      return locator.section
    case 'image':
      return `Image ${locator.image}`
    case 'time-range':
      return `${clockTimeText(locator.startMs)}–${clockTimeText(locator.endMs)}`
    case 'whole-document':
      return 'Document'
  }
}

function clockTimeText(milliseconds: number) {
  // Part seconds are dropped and minutes aren't carried into hours: 3,725,900 ms is 3725 s, thus
  // “62:05”.
  const seconds = Math.floor(milliseconds / 1000)
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}

const stillPrepared = 'The document is available. Its searchable preview is still being prepared.'

/** Why a library item shows no text. */
export const libraryExtractionStatusText: Record<ExtractionStatus, string> = {
  failed: 'A text preview is not available for this file.',
  'metadata-only': 'Only document metadata is available.',
  'awaiting-capability': 'This preview is waiting for a compatible document processor.',
  queued: stillPrepared,
  extracting: stillPrepared,
  ready: stillPrepared,
}
