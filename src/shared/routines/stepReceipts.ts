import { ProductError } from '../errors/ProductError.ts'
import type { RoutineOccurrence } from '../records/routineOccurrence.ts'
import type { RoutineIssueCode, StepReceipt } from '../records/routineProgress.ts'
import { routineProblemForFailure } from './routineProblem.ts'
import { stepReceiptProblem } from './stepReceiptProblem.ts'

/** The routine of a run that a step belongs to; steps shared by all count for the main one. */
export function routineOfStep(
  { routineIds }: Pick<RoutineOccurrence, 'routineIds'>,
  stepId?: string,
) {
  const routineId = routineIds.find((id) => id === stepId) ?? routineIds[0]
  if (routineId) return routineId
  throw new ProductError('validation-failed', 'A routine occurrence requires a definition')
}

export function isFailureState(state: RoutineOccurrence['state'] | StepReceipt['outcome']) {
  return state === 'failed' || state === 'blocked' || state === 'partial'
}

/** Whether a step left something undone, other than what waits for the user's decision. */
export function routineNeedsAttention(receipt: StepReceipt) {
  return isFailureState(receipt.outcome) && !isDecisionOnlyPartial(receipt)
}

function isDecisionOnlyPartial(receipt: StepReceipt) {
  const { captureReceipt } = receipt
  return (
    receipt.outcome === 'partial' &&
    !receipt.issueCode &&
    !receipt.problem &&
    receipt.failedTargetIds.length === 0 &&
    (!captureReceipt || (captureReceipt.outcome === 'succeeded' && !captureReceipt.errorCode)) &&
    awaitsDecision(receipt)
  )
}

/** A run that only left decisions to the user has done its work. */
export function normalizeDecisionOnlyPartial(occurrence: RoutineOccurrence): RoutineOccurrence {
  const { state, stepReceipts } = occurrence
  const isDone =
    state === 'partial' &&
    stepReceipts.some(isDecisionOnlyPartial) &&
    stepReceipts.every(
      (receipt) => receipt.outcome === 'completed' || isDecisionOnlyPartial(receipt),
    )
  return isDone ? { ...occurrence, state: 'completed', attention: 'none' } : occurrence
}

/** The steps of a run as the user sees them, each with its problem. */
export function receiptsWithProblems(occurrence: RoutineOccurrence): StepReceipt[] {
  const { state, stepReceipts, effectiveProfile, requestedProfile } = occurrence
  const providerId = (effectiveProfile ?? requestedProfile)?.providerId
  const receipts = stepReceipts.map((receipt) => ({
    ...receipt,
    problem: routineNeedsAttention(receipt)
      ? stepReceiptProblem(routineOfStep(occurrence, receipt.stepId), receipt, providerId)
      : null,
  }))
  const explainsItself = receipts.some(
    (receipt) => routineNeedsAttention(receipt) || awaitsDecision(receipt),
  )
  if (!isFailureState(state) || explainsItself) return receipts
  return [...receipts, interruptedRunReceipt(occurrence, state)]
}

function interruptedRunReceipt(
  occurrence: RoutineOccurrence,
  outcome: 'failed' | 'blocked' | 'partial',
) {
  const { message, startedAt, completedAt, scheduledFor } = occurrence
  return substituteReceipt({
    stepId: 'run',
    title: 'Routine interrupted',
    outcome,
    summary: message,
    startedAt: startedAt ?? scheduledFor,
    completedAt: completedAt ?? scheduledFor,
    issueCode: 'unknown',
    problem: routineProblemForFailure(routineOfStep(occurrence), null),
  })
}

/**
 * The receipts of a run after a turn: steps that the turn has not done anew keep theirs, since without
 * them all that earlier turns have changed would count as unproved.
 */
export function withEarlierReceipts(earlier: StepReceipt[], written: StepReceipt[]) {
  const steps = new Set(written.map(({ stepId }) => stepId))
  return [...earlier.filter(({ stepId }) => !steps.has(stepId)), ...written]
}

/** What a step completed for good: a target may be complete in one respect and failed in another. */
export function settledTargets({ completedTargetIds, failedTargetIds }: StepReceipt) {
  const failed = new Set(failedTargetIds)
  return completedTargetIds.filter((id) => !failed.has(id))
}

type ReceiptHead = 'stepId' | 'title' | 'outcome' | 'summary' | 'startedAt' | 'completedAt'

/** A receipt for a step that could not write its own. */
export function substituteReceipt(
  fields: Pick<StepReceipt, ReceiptHead> & Partial<StepReceipt>,
): StepReceipt {
  return {
    repairReceiptIds: [],
    actionReceiptIds: [],
    counts: {},
    failedTargetIds: [],
    completedTargetIds: [],
    issueCode: null,
    retryable: false,
    ...fields,
  }
}

/** Whether a step changed something, so that nothing may simply do it again. */
export function receiptHasEffects(receipt: StepReceipt) {
  const { stepId, issueCode, counts, actionReceiptIds, repairReceiptIds } = receipt
  const isUnsettled = ['unverifiedEffects', 'mutationFailures', 'repairFailed'].some(
    (name) => (counts[name] ?? 0) > 0,
  )
  if (actionReceiptIds.length || isUnsettled) return true
  // The repairs of a checkpoint are complete when only the review after them failed.
  const isReviewFailure =
    stepId === 'maintenance-checkpoint' && issueCode !== null && reviewFailures.has(issueCode)
  return repairReceiptIds.length > 0 && !isReviewFailure
}

const reviewFailures = new Set<RoutineIssueCode>([
  'review-output-invalid',
  'review-evidence-invalid',
  'runtime-unavailable',
  'budget-reached',
])

function awaitsDecision({ counts }: StepReceipt) {
  return (counts.decisions ?? 0) > 0 || (counts.reviewQueued ?? 0) > 0
}
