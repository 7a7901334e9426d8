/*
 * Checks how a run that was cut off is ended: an automatic retry through settleInterruptedRetry, a
 * run that changed documents through reconcileInterruptedOccurrence. The runs are built with state
 * 'running', and the fixed now serves as the time of recovery. Two of the tests also parse the
 * settled run with routineOccurrenceSchema, so the result must be a valid record that parsing
 * leaves as it is.
 */
import { expect, test } from 'vitest'
import { makeOccurrence, makeStepReceipt } from '../../../test/support/routineRuns.ts'
import { routineOccurrenceSchema } from '../records/routineOccurrence.ts'
import type { StepReceipt } from '../records/routineProgress.ts'
import { reconcileInterruptedOccurrence, settleInterruptedRetry } from './interruptedRuns.ts'

const now = new Date('2030-05-01T09:00:00.000Z')
const retry = {
  sourceOccurrenceId: 'run-0',
  stepId: 'calendar-refresh',
  targetIds: ['a', 'b'],
  automatic: true,
}

test('a cut-off retry goes on with the targets that it has left', () => {
  const stepReceipts = [
    makeStepReceipt('other'),
    makeStepReceipt('calendar-refresh', { outcome: 'partial', completedTargetIds: ['a'] }),
  ]
  const settled = settleInterruptedRetry(
    makeOccurrence({ state: 'running', retry, stepReceipts }),
    now,
  )
  // The receipt settles a, so of ['a', 'b'] only b remains. It must stand both in failedTargetIds
  // and in automaticRetryTargetIds, or the next retry would not know what to take up.
  expect(settled).toMatchObject({
    state: 'failed',
    completedAt: now.toISOString(),
    stepReceipts: [
      { stepId: 'other' },
      {
        stepId: 'calendar-refresh',
        completedTargetIds: ['a'],
        failedTargetIds: ['b'],
        problem: { automaticRetry: true, automaticRetryTargetIds: ['b'] },
      },
    ],
  })
  expect(routineOccurrenceSchema.parse(settled)).toEqual(settled)
})

test('a cut-off retry that had done its work is complete, one without targets never', () => {
  const stepReceipts = [makeStepReceipt('calendar-refresh', { completedTargetIds: ['a', 'b'] })]
  const running = makeOccurrence({ state: 'running', retry, stepReceipts })
  expect(settleInterruptedRetry(running, now)).toMatchObject({
    state: 'completed',
    message: 'Saved results recovered after restart.',
  })
  // With no targets nothing remains either, so only the check for an empty list keeps this retry
  // from passing as complete.
  const discovery = { ...retry, targetIds: [], discovery: true }
  expect(settleInterruptedRetry({ ...running, retry: discovery }, now).state).toBe('failed')
  // toBe asks for the very same object: a retry by the user is handed back without a copy.
  const byUser = { ...running, retry: { ...retry, automatic: false } }
  expect(settleInterruptedRetry(byUser, now)).toBe(byUser)
})

const verified = (generation: number) => ({
  workId: 'work-1',
  generation,
  evidenceRevision: 'evidence-1',
  checkedAt: '2030-05-01T08:01:00Z',
  status: 'verified' as const,
})

// The run has generation 2. A receipt verified for generation 1, or one without a verification,
// proves nothing, although its outcome is 'completed'.
test.each<[string, Partial<StepReceipt>, string]>([
  ['proven for its generation', { verification: verified(2) }, 'completed'],
  ['proven for an older generation', { verification: verified(1) }, 'failed'],
  ['claimed only', {}, 'failed'],
])('interrupted work that is %s', (_name, fields, state) => {
  const settled = reconcileInterruptedOccurrence(
    makeOccurrence({
      routineIds: ['memory-tidy-daily'],
      state: 'running',
      generation: 2,
      stepReceipts: [makeStepReceipt('memory-tidy-daily', fields)],
    }),
    now,
  )
  expect(settled.state).toBe(state)
  expect(settled.stepReceipts).toHaveLength(1)
  // The count marks work that must still be compared with the documents, so a run that was proven
  // complete must not carry it.
  expect(settled.stepReceipts[0]?.counts.unverifiedEffects).toBe(state === 'failed' ? 1 : undefined)
  expect(routineOccurrenceSchema.parse(settled)).toEqual(settled)
})

test('a routine that never wrote a receipt is compared with the documents too', () => {
  const running = makeOccurrence({
    routineIds: ['working-picture'],
    state: 'running',
    targetIds: ['a'],
  })
  // Without a receipt to build on, the title is the general one and the failed targets are those
  // of the run itself.
  expect(reconcileInterruptedOccurrence(running, now).stepReceipts).toMatchObject([
    {
      stepId: 'working-picture',
      title: 'Interrupted saved work',
      outcome: 'partial',
      failedTargetIds: ['a'],
      retryable: false,
      problem: { code: 'unknown', action: 'retry' },
    },
  ])
})
