/*
 * Checks which states a document gets and in what order. The quoted "true" in the first row is
 * text and declares no conflict, while the note is orphaned for having no links.
 */
import { expect, test } from 'vitest'
import { memoryDocument } from '../../../../../test/support/memoryDocument.ts'
import { documentHealthStates } from './documentHealth.ts'

test.each([
  ['Notes/a.md', 'stale: true\nconflicted: "true"', ['stale', 'orphaned']],
  ['People/Ann.md', 'unresolved: true\nconflicted: true', ['conflicted', 'unresolved']],
  ['People/Ann.md', 'verified: false', ['unverified']],
])('what %s declares with %j', (path, frontmatter, states) => {
  const document = memoryDocument(path, `---\n${frontmatter}\n---\n`)
  expect(documentHealthStates(document)).toEqual(states)
})
