/*
 * Matches a phrase to one of the given collections, and separately checks that the user's own
 * instruction names the chosen one. Both compare normalized text with the names from namesOf, and
 * both refuse a tie instead of picking the first.
 */
import { ProductError } from '../../../shared/errors/ProductError.ts'
import type { MemoryCollection } from '../../../shared/memory/memoryDocument.ts'
import { normalizeMatchText } from '../../identityKeys.ts'
import { significantWords } from '../matchWords.ts'

const kinds = ['note', 'notes', 'memories', 'files', 'folder', 'collection']

/** The collection that a phrase such as "my work notes" means. */
export function resolveMemoryCollection(phrase: string, collections: MemoryCollection[]) {
  // “my work notes” is cut to “work notes”, which scores 95 for a collection named “work”, since
  // “notes” is among the kinds.
  const wanted = normalizeMatchText(phrase).replace(/^(?:my|the) /, '')
  const scored = collections
    .map((collection) => ({ collection, score: scoreCollectionMatch(wanted, collection) }))
    .sort((one, other) => other.score - one.score)
  const [best, second] = scored
  if (!best || best.score < 80)
    throw new ProductError('not-found', `No memory collection matches “${phrase}”.`)
  if (second?.score === best.score)
    throw new ProductError('conflict', `Which memory collection did you mean by “${phrase}”?`)
  return best.collection
}

function scoreCollectionMatch(wanted: string, collection: MemoryCollection) {
  const names = namesOf(collection)
  if (names.includes(wanted)) return 100
  if (names.some((name) => kinds.some((kind) => wanted === `${name} ${kind}`))) return 95
  return names.some((name) => wanted.includes(name)) ? 80 : 0
}

/** Refuses a collection that the user's own words don't name: quotes and code are not their words. */
export function assertCollectionNamedInInstruction(
  instruction: string,
  collection: MemoryCollection,
  collections: MemoryCollection[],
) {
  // An unclosed code fence runs to the end, and a single quote right after a letter, as in
  // “don't”, opens nothing.
  const own = instruction
    .replace(/```[\s\S]*?(?:```|$)|`[^`\n]*`/g, ' ')
    .replace(/"[^"]*"|“[^”]*”|‘[^’]*’|(?<!\p{L})'[^']*'(?!\p{L})/gu, ' quoted ')
  // The added spaces let a phrase match whole words only, also at either end: “work” isn't found
  // in “homework”.
  const message = ` ${normalizeMatchText(own)} `
  const scores = collections.map((candidate) => {
    const phrases = namesOf(candidate).flatMap((name) => [
      name,
      ...kinds.map((kind) => `${name} ${kind}`),
    ])
    const said = phrases.filter((phrase) => message.includes(` ${phrase} `))
    // More significant words win, then length: two words in 10 characters give 2010, one word in
    // 30 gives 1030.
    return Math.max(0, ...said.map((one) => significantWords(one).size * 1000 + one.length))
  })
  const best = Math.max(0, ...scores)
  const isClear = scores.filter((score) => score === best).length === 1
  const named = collections[scores.indexOf(best)]
  // When nothing is named, a single collection has the unique score 0, so `best > 0` must be
  // checked too.
  if (best > 0 && isClear && named?.id === collection.id) return
  const refusal = 'The source collection was not established by the current direct instruction.'
  throw new ProductError('policy-blocked', refusal)
}

function namesOf({ id, label, paths }: MemoryCollection) {
  const folders = paths.flatMap((path) => [path, path.split(/[\\/]/).at(-1)!])
  // An empty name would be included in any phrase and score 80.
  return [...new Set([label, id, ...folders].map(normalizeMatchText))].filter(Boolean)
}
