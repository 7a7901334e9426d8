/**
 * What a document or a model says, for a line of a note: it can't begin a heading or a list there, hold
 * a link, or end what it stands in.
 */
export function plainLine(text: string) {
  return text
    .replace(/[\s\p{Cc}]+/gu, ' ')
    .trim()
    .replace(/[\\`*_[\]<>|]/g, '\\$&')
    .replace(/^(?:[#+=~-]|\d+(?=[.)]))/, (start) =>
      /\d/.test(start) ? `${start}\\` : `\\${start}`,
    )
}
