import { cutText } from './memory/cutText.ts'

/** A longer text ends in an ellipsis, but never in half of an emoji. */
export function truncateLabel(text: string, length: number) {
  if (text.length <= length) return text
  return `${cutText(text, length - 1).trimEnd()}…`
}
