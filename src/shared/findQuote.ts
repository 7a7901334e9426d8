import { restoreOutsideText } from './outsideText.ts'

const quotationMarks = '["“”„‟«»″＂]'
const apostrophes = "['‘’‚‛ʼ`´′＇]"

/** A text by which quotes are compared: models write white space and quotation marks their own way. */
export function foldQuote(text: string) {
  return text
    .replace(new RegExp(quotationMarks, 'g'), '"')
    .replace(new RegExp(apostrophes, 'g'), "'")
    .replace(/\s+/g, ' ')
    .trim()
}

/** What a model quotes, in the source's own words; null when the source doesn't say that. */
export function findQuote(source: string, quote: string) {
  const folded = foldQuote(restoreOutsideText(quote))
  if (!folded) return null
  const pattern = folded
    .replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
    .replaceAll(' ', '\\s+')
    .replaceAll('"', quotationMarks)
    .replaceAll("'", apostrophes)
  return new RegExp(pattern).exec(source)?.[0] ?? null
}
