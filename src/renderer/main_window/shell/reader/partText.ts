import { type MarkdownPart, splitMarkdown } from './splitMarkdown.ts'

/** A part of a text that is read and drawn by itself. */
export interface Piece extends MarkdownPart {
  key: number
  /** Whether it waits until it comes in sight, or until the window has nothing else to do. */
  isLate: boolean
}

interface PartedText {
  markdown: string
  pieces: Piece[]
}

/** So many new pieces are drawn at once. Of more than these, only the first one is. */
const promptPieces = 4

let lastKey = 0

/**
 * Parts a text that takes the place of an earlier one. Pieces that are still the same, or have only
 * grown, keep their keys, and with these all that is already drawn of them.
 */
export function partText(markdown: string, earlier?: PartedText): PartedText {
  const before = earlier?.pieces ?? []
  const last = before.at(-1)
  const hasGrown = last !== undefined && markdown.startsWith(earlier!.markdown)
  const closed = hasGrown ? before.slice(0, -1) : []
  const parts = splitMarkdown(markdown, hasGrown ? last.beginning : undefined)
  return { markdown, pieces: [...closed, ...keepPieces(before.slice(closed.length), parts)] }
}

function keepPieces(before: Piece[], parts: MarkdownPart[]): Piece[] {
  const keptAtEnd = countSameAtEnd(before, parts)
  const areMany = parts.length > promptPieces
  let newPieces = 0
  return parts.map((part, index) => {
    const fromEnd = parts.length - index
    const earlier = fromEnd <= keptAtEnd ? before.at(-fromEnd) : before[index]
    if (earlier && part.text.startsWith(earlier.text)) return { ...earlier, ...part }
    newPieces += 1
    return { key: ++lastKey, ...part, isLate: areMany && newPieces > 1 }
  })
}

function countSameAtEnd(before: Piece[], parts: MarkdownPart[]) {
  const most = Math.min(before.length, parts.length)
  let count = 0
  while (count < most && before.at(-1 - count)!.text === parts.at(-1 - count)!.text) count++
  return count
}
