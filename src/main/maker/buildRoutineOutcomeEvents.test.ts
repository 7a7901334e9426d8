/*
 * Feeds one list of step receipts to buildRoutineOutcomeEvents, once for a partial run and once
 * for a cancelled one, and compares the complete list of events.
 */
import { expect, test } from 'vitest'
import { makeStepReceipt } from '../../../test/support/routineRuns.ts'
import { buildRoutineOutcomeEvents } from './buildRoutineOutcomeEvents.ts'

test('a finished run reports each feature, and a result only when there is one', () => {
  const stepReceipts = [
    makeStepReceipt('daily-briefing'),
    makeStepReceipt('working-picture', { counts: { checked: 0, updated: 2 } }),
    makeStepReceipt('email-triage', { outcome: 'failed', issueCode: 'runtime-unavailable' }),
    makeStepReceipt('email-triage', { outcome: 'skipped' }),
    makeStepReceipt('memory-review'),
  ]
  const outcome = { name: 'feature.outcome', mode: 'background', outcome: 'completed' }
  expect(
    buildRoutineOutcomeEvents({ state: 'partial', trigger: 'scheduled', stepReceipts }),
  ).toEqual([
    { ...outcome, feature: 'briefings.daily' },
    { ...outcome, feature: 'working-picture' },
    { name: 'result.completed', mode: 'background', feature: 'working-picture' },
    { ...outcome, feature: 'email.triage', outcome: 'failed', failure: 'unavailable' },
  ])
  // The state of the run decides first: the same receipts yield nothing once it was cancelled.
  expect(
    buildRoutineOutcomeEvents({ state: 'cancelled', trigger: 'manual', stepReceipts }),
  ).toEqual([])
})
