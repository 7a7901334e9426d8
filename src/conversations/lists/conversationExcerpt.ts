const width = 220
/** How much of the excerpt stands before the match. */
const lead = 77

/** The part of a text around a match; the searched text is in lower case. */
export function conversationExcerpt(text: string, searched: string) {
  const line = text.replace(/\s+/g, ' ').trim()
  if (line.length <= width) return line
  const position = line.toLocaleLowerCase().indexOf(searched)
  const start = Math.max(0, position - lead)
  const end = Math.min(line.length, start + width)
  return `${start > 0 ? '…' : ''}${line.slice(start, end).trim()}${end < line.length ? '…' : ''}`
}
