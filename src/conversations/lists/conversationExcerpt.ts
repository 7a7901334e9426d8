import { plainWords } from '../../shared/memory/documentText.ts'

const width = 220
/** How much of the excerpt stands before the match. */
const lead = 77
/** How much of a message is cleaned on either side of the match. */
const reach = 2000

/** The part of a text around a match; the searched text is in lower case. */
export function conversationExcerpt(text: string, searched: string) {
  const line = text.replace(/\s+/g, ' ').trim()
  if (line.length <= width) return line
  const position = line.toLocaleLowerCase().indexOf(searched)
  const start = Math.max(0, position - lead)
  const end = Math.min(line.length, start + width)
  return `${start > 0 ? '…' : ''}${line.slice(start, end).trim()}${end < line.length ? '…' : ''}`
}

/**
 * The part of a Markdown message around a match, as plain words. What was searched for may be in a link
 * or in a block of code, which then stay as they are.
 */
export function messageExcerpt(text: string, searched: string) {
  // A message may be as long as a book, of which no excerpt needs more than this.
  const start = Math.max(0, text.toLocaleLowerCase().indexOf(searched) - reach)
  const words = plainWords(text.slice(start, start + 2 * reach))
  const isFound = words.toLocaleLowerCase().includes(searched)
  return conversationExcerpt(isFound ? words : text, searched)
}
