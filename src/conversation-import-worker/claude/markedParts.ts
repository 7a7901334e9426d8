interface MarkedPart {
  start: number
  end: number
  content: string
}

/** What stands in a text between marks such as `<file_path>` and `</file_path>`. */
export function markedTexts(text: string, mark: string) {
  return findMarkedParts(text, mark).map(({ content }) => content)
}

/** The text without its marked parts, and without surrounding white space. */
export function withoutMarkedTexts(text: string, mark: string) {
  let rest = ''
  let position = 0
  for (const { start, end } of findMarkedParts(text, mark)) {
    rest += text.slice(position, start)
    position = end
  }
  return (rest + text.slice(position)).trim()
}

// Mark by mark: one expression for the whole part would take hours for a text full of opening marks.
function findMarkedParts(text: string, mark: string) {
  const parts: MarkedPart[] = []
  let opening: { start: number; end: number } | undefined
  for (const { 0: found, index } of text.matchAll(new RegExp(`</?${mark}>`, 'gi'))) {
    const end = index + found.length
    if (!found.startsWith('</')) opening ??= { start: index, end }
    else if (opening) {
      parts.push({ start: opening.start, end, content: text.slice(opening.end, index) })
      opening = undefined
    }
  }
  return parts
}
