// No space can belong to two parts of it: a page full of spaces would take minutes.
const marks = /<(?=\s*(?:\/\s*)?(?:tavrin_context|tavrin_media|untrusted_context)\b)/gi

/**
 * What others have written, for a place between two marks in a prompt. It can't close them and go on
 * as if the user were speaking.
 */
export function quoteEvidence(text: string) {
  return text.replace(marks, '&lt;')
}
