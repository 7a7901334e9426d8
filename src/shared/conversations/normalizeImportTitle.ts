import { cutText } from '../memory/cutText.ts'

const maximumLength = 120

/** A title in one line, short enough for lists; empty when the text holds none. */
export function normalizeImportTitle(text: string) {
  const title = text.replace(/\s+/g, ' ').trim()
  return title.length <= maximumLength ? title : `${cutText(title, maximumLength - 3).trimEnd()}…`
}
