/*
 * Checks how the receipts of a run turn into what the user sees: which partial steps count as
 * done, when a receipt for the run itself is added, which words a failed capture gets and which
 * receipts count as having effects. The last test covers failures recorded in a continuation while
 * the run is still going on. Fixtures state just the fields a test depends on and leave the others
 * to the support helpers.
 */
import { expect, test } from 'vitest'
import { makeOccurrence, makeStepReceipt } from '../../../test/support/routineRuns.ts'
import { routineOccurrenceSchema } from '../records/routineOccurrence.ts'
import type { RoutineProblem, StepReceipt } from '../records/routineProgress.ts'
import { pendingTargetFailureReceipts } from './pendingTargetFailureReceipts.ts'
import {
  normalizeDecisionOnlyPartial,
  receiptHasEffects,
  receiptsWithProblems,
} from './stepReceipts.ts'

/**
 * It has no sourceAccess, which is what lets a capture's summary replace this one in the capture
 * test.
 */
const problem: RoutineProblem = {
  code: 'timeout',
  summary: 'The calendar took too long',
  resolution: 'Retry.',
  action: 'retry',
}

test('decisions left to the user are no failure', () => {
  // A partial step passes as decisions only because it has a positive decision count and no issue
  // code, problem or failed target.
  const decisions = makeStepReceipt('memory-tidy-daily', {
    outcome: 'partial',
    counts: { decisions: 3 },
  })
  const occurrence = makeOccurrence({
    routineIds: ['memory-tidy-daily'],
    state: 'partial',
    attention: 'partial',
    stepReceipts: [decisions],
  })
  expect(receiptsWithProblems(occurrence)).toEqual([{ ...decisions, problem: null }])
  expect(normalizeDecisionOnlyPartial(occurrence)).toMatchObject({
    state: 'completed',
    attention: 'none',
  })
})

test('a failure that no step explains is shown as one of the run', () => {
  // The stored problem must disappear from the result, because a step that did not fail shows
  // none.
  const completed = makeStepReceipt('calendar-refresh', { problem })
  // The run failed, yet its one step neither failed nor awaits a decision, so a receipt with the
  // stepId 'run' is appended and takes the run's message as its summary.
  const occurrence = makeOccurrence({
    state: 'failed',
    message: 'The computer slept.',
    stepReceipts: [completed],
  })
  const shown = receiptsWithProblems(occurrence)
  expect(shown).toMatchObject([
    { stepId: 'calendar-refresh', problem: null },
    {
      stepId: 'run',
      summary: 'The computer slept.',
      problem: { summary: 'Calendar Refresh could not finish' },
    },
  ])
  // The added receipt has to fit the stored schema too, and parsing must give back the same
  // values.
  const stored = { ...occurrence, stepReceipts: shown }
  expect(routineOccurrenceSchema.parse(stored)).toEqual(stored)
})

test('a failed capture is told in its own words and keeps the way out of its step', () => {
  const { captureReceipt } = makeStepReceipt('task-capture', {
    captureReceipt: {
      schemaVersion: 1,
      receiptId: 'capture-1',
      sources: [],
      historical: false,
      startedAt: '2030-05-01T08:00:00Z',
      completedAt: '2030-05-01T08:01:00Z',
      durationMilliseconds: 60_000,
      observedReads: 0,
      proposed: 0,
      automaticallyAdded: 0,
      reviewQueued: 0,
      outcome: 'failed',
      errorCode: 'usage-exhausted',
    },
  })
  // The provider 'openai' is what makes the expected summary speak of ChatGPT.
  const occurrence = makeOccurrence({
    routineIds: ['task-capture'],
    state: 'failed',
    requestedProfile: { providerId: 'openai', modelId: null, reasoningOptionId: null },
    stepReceipts: [makeStepReceipt('task-capture', { outcome: 'failed', captureReceipt, problem })],
  })
  expect(receiptsWithProblems(occurrence)[0]?.problem).toEqual({
    ...problem,
    summary: "Task Capture reached ChatGPT's usage limit",
  })
})

// Each row changes a failed checkpoint that has one repair. 'budget-reached' is among the review
// failures, so the repair alone does not count as an effect; 'unknown' is not, so it does. The
// last two rows empty the repairs to show that an action receipt, or one unverified effect, is
// enough by itself.
test.each<[string, Partial<StepReceipt>, boolean]>([
  ['repairs before a failed review', { issueCode: 'budget-reached' }, false],
  ['repairs before an unknown failure', { issueCode: 'unknown' }, true],
  ['an action', { repairReceiptIds: [], actionReceiptIds: ['action-1'] }, true],
  ['a change that is not proven', { repairReceiptIds: [], counts: { unverifiedEffects: 1 } }, true],
])('whether a checkpoint has effects after %s', (_name, fields, expected) => {
  const receipt = makeStepReceipt('maintenance-checkpoint', {
    outcome: 'failed',
    repairReceiptIds: ['repair-1'],
    ...fields,
  })
  expect(receiptHasEffects(receipt)).toBe(expected)
})

test('an account that failed is told while the others are still read', () => {
  // The id holds a kind, two dates and 64 characters. Of the two failed targets below, this one is
  // reported and 'another' is left out.
  const account = `calendar-account:2030-05-01:2030-05-02:${'a'.repeat(64)}`
  const failed = (targetId: string) => ({
    targetId,
    observedAt: '2030-05-01T08:01:00Z',
    outcome: 'failed' as const,
    counts: {},
    problem,
  })
  const continuation = {
    targetIds: [],
    counts: {},
    batch: 2,
    targetOutcomes: [failed(account), failed('another')],
  }
  const receipts = pendingTargetFailureReceipts(makeOccurrence({ continuation }))
  expect(receipts).toMatchObject([
    { title: 'Calendar Refresh', outcome: 'partial', failedTargetIds: [account], problem },
  ])
  // The same continuation yields nothing once the run itself has failed.
  expect(pendingTargetFailureReceipts(makeOccurrence({ continuation, state: 'failed' }))).toEqual(
    [],
  )
})
