/*
 * Runs a table of cases to check that wording about a missing reply counts as unsupported unless a
 * quote has such wording too.
 */
import { expect, test } from 'vitest'
import { claimsNoReplyWithoutEvidence, type Priority } from './workingPicture.ts'

// The capital in 'Unanswered' shows that case is ignored; the last case shows that one fitting
// quote among several is enough.
test.each([
  { name: 'no such claim', title: 'Send the proposal', quotes: [], unsupported: false },
  { name: 'no quote', title: 'Chase the Unanswered proposal', quotes: [], unsupported: true },
  {
    name: 'quotes about something else',
    title: 'Chase the unanswered proposal',
    quotes: ['The proposal went out on Monday.'],
    unsupported: true,
  },
  {
    name: 'a quote that says so',
    title: 'Chase the unanswered proposal',
    quotes: ['The proposal went out on Monday.', 'They have not replied since then.'],
    unsupported: false,
  },
])('a claim that nobody replied, with $name', ({ title, quotes, unsupported }) => {
  // The next action stays the same in every case, so the title decides whether a claim is made.
  const priority: Priority = {
    id: 'priority-1',
    title,
    reason: '',
    nextAction: 'Write to Ana',
    evidenceIds: ['mail-1'],
    grounding: quotes.map((quote) => ({ evidenceId: 'mail-1', quote })),
    origin: 'inferred',
    pinned: false,
  }
  expect(claimsNoReplyWithoutEvidence(priority)).toBe(unsupported)
})
