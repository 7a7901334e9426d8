/*
 * Checks which saved views hold a document, going by its path and frontmatter. Each row is tried
 * against all the view ids, so the expected ones must stand in the order of `SavedMemoryViews`,
 * not in the order in which `savedViewsOf` adds them.
 */
import { expect, test } from 'vitest'
import { memoryDocument } from '../../../../../test/support/memoryDocument.ts'
import { toMemorySummary } from '../../../../shared/memory/documentText.ts'

import { matchesSavedView, SavedMemoryViews } from './savedViews.ts'

/**
 * A fixed moment keeps the rows about people independent of the clock: 89 days ago is within the
 * limit of 90, 91 is beyond it.
 */
const now = Date.parse('2030-06-01T12:00:00Z')
const daysAgo = (days: number) => new Date(now - days * 86_400_000).toISOString()

// `done` is not among the closing words, so that commitment stays open, while `Complete` matches
// in spite of its capital.
test.each([
  ['a commitment', 'Notes/a.md', 'commitment: call Ann', ['commitments']],
  ['one that is done in other words', 'Notes/a.md', 'due: x\nstatus: done', ['commitments']],
  ['a completed one', 'Notes/a.md', 'due: x\nstatus: Complete', []],
  ['its own status first', 'Notes/a.md', 'due: x\ncommitmentStatus: closed\nstatus: active', []],
  ['a closed record is archived', 'Notes/a.md', 'due: x\nstatus: Closed', ['archive']],
  ['a decision', 'Notes/Decisions/a.md', '', ['decisions']],
  ['a reference', 'Notes/References/a.md', '', ['references']],
  ['a plan', 'Notes/Weekly/a.md', '', ['planning']],
  ['a person seen lately', 'People/Ann.md', `last_touched: "${daysAgo(89)}"`, []],
  ['seen long ago', 'People/Ann.md', `lastTouched: "${daysAgo(91)}"`, ['relationship-freshness']],
  ['never seen', 'People/Ann.md', '', ['relationship-freshness']],
  ['seen some day', 'People/Ann.md', 'last_touched: soon', ['relationship-freshness']],
])('saved views: %s', (_, path, frontmatter, expected) => {
  const summary = toMemorySummary(memoryDocument(path, `---\n${frontmatter}\n---\n# Title\n`))
  // The made-up id makes sure that an unknown view holds nothing.
  const views = [...SavedMemoryViews.map(({ id }) => id), 'no-such-view']
  expect(views.filter((id) => matchesSavedView(summary, id, now))).toEqual(expected)
})
