import { mailPromptBudget, trimEvidenceMiddle } from './promptBudget.ts'

/** What the user's memory says about a thread, a text for each document. */
export interface ContextBlocks {
  blocks: readonly string[]
}

const smallestPart = 128
const cutNote = '[Some context was excerpted or omitted to fit this review.]'

/** For a prompt with several threads: what doesn't fit is cut, and the model knows it. */
export function joinContextBlocks(contexts: readonly ContextBlocks[]) {
  const taken: string[] = []
  let remaining = mailPromptBudget.contextBytes - smallestPart
  let isCut = false
  for (const block of distinctBlocks(contexts)) {
    if (remaining < smallestPart) {
      isCut = true
      break
    }
    const fitting = cutToBytes(block, remaining)
    isCut ||= fitting !== block
    taken.push(fitting)
    remaining -= Buffer.byteLength(fitting) + 2
  }
  return [...taken, ...(isCut ? [cutNote] : [])].join('\n\n')
}

/** For a prompt about one thread. */
export function joinDistinctBlocks(contexts: readonly ContextBlocks[]) {
  return distinctBlocks(contexts).join('\n\n')
}

function distinctBlocks(contexts: readonly ContextBlocks[]) {
  return [...new Set(contexts.flatMap(({ blocks }) => blocks))]
}

function cutToBytes(text: string, bytes: number) {
  if (Buffer.byteLength(text) <= bytes) return text
  let limit = Math.min(text.length, bytes)
  let cut = trimEvidenceMiddle(text, limit)
  while (Buffer.byteLength(cut) > bytes) {
    limit = Math.floor(limit / 2)
    cut = trimEvidenceMiddle(text, limit)
  }
  return cut
}
