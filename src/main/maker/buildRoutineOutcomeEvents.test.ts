import { expect, test } from 'vitest'
import { type StepReceipt, stepReceiptSchema } from '../../shared/records/routineProgress.ts'
import { buildRoutineOutcomeEvents } from './buildRoutineOutcomeEvents.ts'

const makeReceipt = (stepId: string, fields: Partial<StepReceipt> = {}) =>
  stepReceiptSchema.parse({
    stepId,
    title: stepId,
    outcome: 'completed',
    summary: '',
    startedAt: '2030-05-01T08:00:00Z',
    completedAt: '2030-05-01T08:01:00Z',
    repairReceiptIds: [],
    actionReceiptIds: [],
    counts: {},
    ...fields,
  })

test('a finished run reports each feature, and a result only when there is one', () => {
  const stepReceipts = [
    makeReceipt('daily-briefing'),
    makeReceipt('working-picture', { counts: { checked: 0, updated: 2 } }),
    makeReceipt('email-triage', { outcome: 'failed', issueCode: 'runtime-unavailable' }),
    makeReceipt('email-triage', { outcome: 'skipped' }),
    makeReceipt('memory-review'),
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
  expect(
    buildRoutineOutcomeEvents({ state: 'cancelled', trigger: 'manual', stepReceipts }),
  ).toEqual([])
})
