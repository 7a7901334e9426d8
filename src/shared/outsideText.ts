/**
 * What others have written, for a place between two tags in a prompt. It can't close them and go on
 * as if the user or Tavrin were speaking.
 */
export function escapeOutsideText(text: string) {
  return text.replaceAll('</', '<\\/')
}

/** What the model has copied from such a place, as it stands in its source. */
export function restoreOutsideText(text: string) {
  return text.replaceAll('<\\/', '</')
}

const entities: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
}

/** The value of an attribute of such a tag. */
export function escapeEvidenceAttribute(value: string) {
  return value.replace(/[&<>"']/g, (character) => entities[character]!)
}
