/*
 * Checks how the use of one turn is derived from the running totals of its thread, and when no
 * figure can be given. A tracker receives reports in order and finish() subtracts the baseline
 * from the latest; ThreadMemory keeps totals between turns.
 */
import { expect, test } from 'vitest'
import { CodexTurnUsageTracker, noTokens, parseCodexTokenTotals } from './CodexTurnUsageTracker.ts'
import { ThreadMemory } from './ThreadMemory.ts'

const totals = (inputTokens: unknown, outputTokens: unknown = 10) =>
  parseCodexTokenTotals({ inputTokens, outputTokens, cachedInputTokens: 0 })!

// A later turn gives 150 − 100 = 50. A fall from 100 to 7 makes finish() return null, hence
// undefined here.
test.each([
  { name: 'the first turn', before: noTokens, reports: [totals(5), totals(50)], used: 50 },
  { name: 'a later turn', before: totals(100, 0), reports: [totals(150)], used: 50 },
  { name: 'a thread of unknown use', before: null, reports: [totals(150)], used: undefined },
  { name: 'a turn without a report', before: noTokens, reports: [], used: undefined },
  { name: 'totals that began anew', before: totals(100), reports: [totals(7)], used: undefined },
])('the use of $name', ({ before, reports, used }) => {
  const tracker = new CodexTurnUsageTracker(before)
  for (const report of reports) tracker.update(report)
  expect(tracker.finish(false)?.inputTokens).toBe(used)
})

test('counts that are none are left out, and totals without any are no totals', () => {
  // −1 is negative and 2 ** 60 is no safe integer, so both counts become null.
  expect(totals(-1, 2 ** 60)).toBeNull()
  const tracker = new CodexTurnUsageTracker(noTokens)
  tracker.update(totals('many'))
  expect(tracker.finish(false)).toMatchObject({ inputTokens: null, coverage: 'partial' })
})

test('a thread whose totals fell between two turns is not trusted again', () => {
  const threads = new ThreadMemory()
  threads.noteTokens('thread', totals(100))
  expect(threads.get('thread')?.tokens).toEqual(totals(100))
  for (const input of [50, 200]) threads.noteTokens('thread', totals(input))
  expect(threads.get('thread')?.tokens).toBeNull()
})
