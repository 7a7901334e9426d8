/*
 * Checks the wording a routine run gets in the interface. The table sends one-step runs through
 * routineRunStatus and then routineRunStatusLabel, so both are tested as a pair, while the last
 * test covers the lines summed up for a maintenance checkpoint.
 */
import { expect, test } from 'vitest'
import { makeOccurrence, makeStepReceipt } from '../../../../../test/support/routineRuns.ts'
import { maintenanceCheckpointSummary } from './maintenanceCheckpointSummary.ts'
import { routineRunStatus, routineRunStatusLabel } from './runStatus.ts'

type Receipt = Parameters<typeof makeStepReceipt>[1]

// The first row expects a partial run that counts nothing but decisions to read as plainly
// completed. In the second, counts win over the issue code for the summary.
test.each<[string, string, Receipt, string | null]>([
  ['partial', 'Completed', { outcome: 'partial', counts: { decisions: 2 } }, null],
  [
    'partial',
    'Completed with issues',
    { outcome: 'partial', issueCode: 'unknown', counts: { repaired: 1, mutationFailures: 3 } },
    '1 repair completed · 3 changes need review',
  ],
  ['partial', 'Completed with issues', { outcome: 'partial', retryable: true }, 'Open run details'],
  ['failed', 'Failed', { issueCode: 'budget-reached' }, 'Review reached its run limit'],
  ['queued', 'Not run yet', {}, null],
])('a run that is %s reads "%s"', (state, label, receipt, summary) => {
  // The cast lets the table's plain strings stand for states.
  const run = makeOccurrence({
    state: state as 'partial',
    stepReceipts: [makeStepReceipt('step', receipt)],
  })
  expect(routineRunStatusLabel(routineRunStatus(false, run), run)).toEqual({
    label,
    summary,
    retryable: receipt?.retryable ?? false,
  })
})

test('a checkpoint that judged groups says so, even when none was harmless', () => {
  // There is no count of candidates here, yet the summary is expected to say 0.
  const counts = { certain: 1, repaired: 1, judgedHarmless: 0, needsReview: 2, repairFailed: 1 }
  const receipt = makeStepReceipt('maintenance-checkpoint', { counts, issueCode: 'repair-failed' })
  expect(maintenanceCheckpointSummary(receipt).lines).toEqual([
    'Found: 1 certain issue · 0 candidates · 0 coverage opportunities',
    'Handled: 1 repair · 0 groups judged harmless',
    'Remaining: 2 unresolved groups · 0 groups awaiting AI review',
    'Needs attention: 1 repair failed',
    'Cause: A deterministic repair did not complete.',
  ])
})
