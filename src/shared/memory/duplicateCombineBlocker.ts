/*
 * Decides whether copies of one memory can become one, and otherwise returns the reason to show
 * the user. The checks run in a fixed order, from group size through bodies, IDs and titles to the
 * remaining fields, and the first that fails gives the answer. `undefined` means that nothing
 * stands in the way.
 */
import { asMap } from '../asMap.ts'
import { compareTexts } from '../compareTexts.ts'
import type { Frontmatter, MemoryDocument } from './memoryDocument.ts'

/** Fields in which copies of one memory may differ, because they tell where each copy came from. */
const duplicateIdentityKeys = new Set([
  'id',
  'createdAt',
  'updatedAt',
  'importedFrom',
  'importedSourcePath',
  'sourceHash',
  'importProvenance',
  'consolidatedCopies',
  'consolidatedIds',
  'aliases',
  'alias',
])

/** Why the copies of a duplicate group cannot be combined without losing something. */
export function duplicateCombineBlocker(documents: MemoryDocument[]) {
  if (documents.length < 2) return 'The duplicate group is no longer present.'
  if (!areEqual(documents, ({ markdown }) => markdown.replaceAll('\r\n', '\n').trimEnd()))
    return 'The bodies differ, including whitespace or code indentation. Keep both files.'
  if (new Set(documents.map(({ id }) => id)).size < documents.length)
    return 'Resolve the duplicate IDs first.'
  // Titles are compared only if some copy sets one in its front matter; otherwise differing titles
  // do not block.
  const hasOwnTitle = documents.some(
    ({ frontmatter: { title } }) => typeof title === 'string' && title.trim(),
  )
  if (hasOwnTitle && !areEqual(documents, ({ title }) => title))
    return 'Choose which title to retain before combining these copies.'
  if (!areEqual(documents, ({ frontmatter }) => comparableFields(frontmatter)))
    return "The bodies match, but memory fields differ. Choose which copy's fields to retain; all originals remain in the repair history."
  return undefined
}

/**
 * Compares by text, so `textOf` has to build equal strings for equal content. An empty list would
 * count as unequal.
 */
function areEqual(documents: MemoryDocument[], textOf: (document: MemoryDocument) => string) {
  return new Set(documents.map(textOf)).size === 1
}

/**
 * Identity keys are dropped at the top level only. The replacer sorts the keys of each map, so
 * `{y: 2, x: 1}` and `{x: 1, y: 2}` give one text.
 */
function comparableFields(frontmatter: Frontmatter) {
  const fields = Object.entries(frontmatter).filter(([key]) => !duplicateIdentityKeys.has(key))
  return JSON.stringify(Object.fromEntries(fields), (_, value) => {
    const map = asMap(value)
    return map
      ? Object.fromEntries(Object.entries(map).sort(([a], [b]) => compareTexts(a, b)))
      : value
  })
}
