/*
 * Checks the rules that span several fields of a continuation, the order of a history range, and
 * the age limit for mail results. Each continuation case lays its `changes` over one valid base
 * and compares the whole list of messages, so a missing, extra or reordered issue fails it. The
 * fixed time `at` serves as range end and as clock, which keeps the results independent of the day
 * they run.
 */
import { expect, test } from 'vitest'
import {
  freshnessExpired,
  routineContinuationSchema,
  routineHistoryRangeSchema,
  routineProblemSchema,
} from './routineProgress.ts'

const at = '2030-05-01T09:00:00Z'
const problem = routineProblemSchema.parse({
  code: 'timeout',
  summary: 'The run ran out of time.',
  resolution: 'Finished results were saved.',
  action: 'retry',
})
const settled = { targetId: 'a', observedAt: at, outcome: 'completed', counts: {}, problem: null }
/**
 * One entry over the limit of 1000, with keys 0 to 1000.
 */
const revisions = Object.fromEntries(Array.from({ length: 1001 }, (_, i) => [i, 'a'.repeat(64)]))

test.each([
  { name: 'one target settled', changes: { targetOutcomes: [settled] }, issues: [] },
  {
    name: 'completed with a problem',
    changes: { targetOutcomes: [{ ...settled, problem }] },
    issues: ['Only failed targets require a recovery problem'],
  },
  {
    name: 'failed without a problem',
    changes: { targetOutcomes: [{ ...settled, outcome: 'failed' }] },
    issues: ['Only failed targets require a recovery problem'],
  },
  {
    name: 'settled twice',
    changes: { targetOutcomes: [settled, settled] },
    issues: ['Continuation targets must be unique'],
  },
  {
    name: 'settled but pending',
    changes: { targetIds: ['a'], targetOutcomes: [settled] },
    issues: ['Settled targets cannot remain pending in the same continuation'],
  },
  {
    name: 'too many revisions',
    changes: { outputRevisions: revisions, sourceScopes: revisions },
    issues: [
      'Continuation output count exceeds its bound',
      'Continuation source count exceeds its bound',
    ],
  },
])('continuation: $name', ({ changes, issues }) => {
  // The pending target is 'b' because the settled one is 'a': sharing an id would add the
  // pending-target issue to every case that settles something.
  const continuation = { targetIds: ['b'], counts: {}, batch: 1, ...changes }
  // A successful parse has no `error`, so valid input yields an empty list.
  const found = routineContinuationSchema.safeParse(continuation).error?.issues ?? []
  expect(found.map(({ message }) => message)).toEqual(issues)
})

test('a history range compares instants, not their texts', () => {
  const range = (from: string, through: string) =>
    routineHistoryRangeSchema.safeParse({ from, through }).success
  // 10:30+02:00 is 08:30Z, before 09:00Z, although its text sorts after it.
  expect(range('2030-05-01T10:30:00+02:00', at)).toBe(true)
  // 11:00+02:00 is exactly 09:00Z, and a range of no length is refused.
  expect(range('2030-05-01T11:00:00+02:00', at)).toBe(false)
})

// Mail goes stale at 15 minutes: an age of 14:59 is still fresh, 15:00 is not. A time one second
// ahead gives a negative age, and an unreadable or absent one gives NaN, which fails both
// comparisons and so counts as expired.
test.each([
  { observedAt: '2030-05-01T08:45:01Z', expired: false },
  { observedAt: '2030-05-01T08:45:00Z', expired: true },
  { observedAt: '2030-05-01T09:00:01Z', expired: true },
  { observedAt: 'yesterday', expired: true },
  { observedAt: undefined, expired: true },
])('mail observed at $observedAt: expired $expired', ({ observedAt, expired }) => {
  expect(freshnessExpired('email-triage', observedAt, new Date(at))).toBe(expired)
})
