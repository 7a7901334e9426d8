import { splitMarkdown } from './splitMarkdown.ts'

/** A part of a text that is read and drawn by itself. */
export interface Piece {
  key: number
  text: string
  /** Whether it waits until it comes in sight, or until the window has nothing else to do. */
  isLate: boolean
}

/** How much new text is drawn at once. */
const promptLength = 10_000

/**
 * Parts a text that takes the place of an earlier one. Pieces that are still the same, or have only
 * grown, keep their keys, and with these all that is already drawn of them.
 */
export function updatePieces(before: Piece[], markdown: string): Piece[] {
  const texts = splitMarkdown(markdown)
  const keptAtEnd = countSameAtEnd(before, texts)
  let nextKey = Math.max(-1, ...before.map(({ key }) => key)) + 1
  let newLength = 0
  return texts.map((text, index) => {
    const fromEnd = texts.length - index
    const earlier = fromEnd <= keptAtEnd ? before.at(-fromEnd) : before[index]
    if (earlier?.text === text) return earlier
    if (earlier && text.startsWith(earlier.text)) return { ...earlier, text }
    newLength += text.length
    return { key: nextKey++, text, isLate: newLength > promptLength }
  })
}

function countSameAtEnd(before: Piece[], texts: string[]) {
  const most = Math.min(before.length, texts.length)
  let count = 0
  while (count < most && before.at(-1 - count)!.text === texts.at(-1 - count)) count++
  return count
}
