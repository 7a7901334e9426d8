import { restoreOutsideText } from './outsideText.ts'

const quotationMarks = /["“”„‟«»″＂]/g
const apostrophes = /['‘’‚‛ʼ`´′＇]/g

/** A text by which quotes are compared: models write white space and quotation marks their own way. */
export function foldQuote(text: string) {
  return foldSpace(foldMarks(text)).trim()
}

/**
 * What a model quotes, in the source's own words; null when the source doesn't say that. In one pass,
 * for a stranger may have made the source so that a search by patterns takes minutes.
 */
export function findQuote(source: string, quote: string) {
  const folded = foldQuote(restoreOutsideText(quote))
  const text = foldMarks(source)
  const start = folded ? foldSpace(text).indexOf(folded) : -1
  if (start < 0) return null
  const last = start + folded.length - 1
  return source.slice(unfoldedPosition(text, start), unfoldedPosition(text, last) + 1)
}

function foldMarks(text: string) {
  return text.replace(quotationMarks, '"').replace(apostrophes, "'")
}

function foldSpace(text: string) {
  return text.replace(/\s+/g, ' ')
}

/** Where a character that is no white space stands in the text, given its place after `foldSpace`. */
function unfoldedPosition(text: string, position: number) {
  let folded = 0
  for (const { 0: space, index } of text.matchAll(/\s{2,}/g)) {
    if (index - folded > position) break
    folded += space.length - 1
  }
  return position + folded
}
