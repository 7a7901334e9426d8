/*
 * Scores the documents against a free selector by title, path and file name, and returns the best
 * one if it reaches 60 and stands alone at that score. A weaker best counts as not found, and a
 * tie is a conflict whose message names the tied titles. Sorting equal scores by title keeps that
 * list in a steady order.
 */
import { compareTexts } from '../../../shared/compareTexts.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import type { DescribedDocument } from '../../../shared/memory/memoryDocument.ts'
import { normalizeMatchText } from '../../identityKeys.ts'
import { quoteTitles, scoreWords, significantWords } from '../matchWords.ts'

/** The one document that the model means by some words. */
export function resolveCanonicalMemory<Document extends DescribedDocument>(
  selector: string,
  documents: Document[],
) {
  const scored = documents
    .map((document) => ({ document, score: scoreMemoryMatch(selector, document) }))
    .filter(({ score }) => score > 0)
    .sort(
      (one, other) =>
        other.score - one.score || compareTexts(one.document.title, other.document.title),
    )
  const [best] = scored
  if (!best || best.score < 60)
    throw new ProductError('not-found', `No canonical memory matches “${selector}”.`)
  const equals = scored.filter(({ score }) => score === best.score)
  if (equals.length === 1) return best.document
  const titles = quoteTitles(equals.map(({ document }) => document.title))
  throw new ProductError('conflict', `Which memory did you mean: ${titles}?`)
}

function scoreMemoryMatch(selector: string, { title, path }: DescribedDocument) {
  const wanted = normalizeMatchText(selector)
  const fileName = path.split('/').at(-1)!.replace(/\.md$/i, '')
  const names = [title, path, fileName].map(normalizeMatchText)
  // Must come before the substring test: every string includes the empty one, so an empty selector
  // would score 90 on any document.
  if (!wanted) return 0
  if (names.includes(wanted)) return 100
  if (names.some((name) => name.includes(wanted))) return 90
  const words = significantWords(selector)
  return Math.max(...names.map((name) => scoreWords(words, significantWords(name))))
}
