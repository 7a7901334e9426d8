/*
 * Decides how a run ends that was still going when the application stopped. settleInterruptedRetry
 * compares the targets of an automatic retry with the receipt of its step;
 * reconcileInterruptedOccurrence asks isRoutineProven about each routine of the run. Where the
 * receipts show that the work is done, both end in recovered, which marks the run completed.
 * Otherwise the run becomes failed, and withEarlierReceipts joins substitute receipts to the
 * earlier ones. The given run is never changed in place.
 */
import type { RoutineOccurrence } from '../records/routineOccurrence.ts'
import type { StepReceipt } from '../records/routineProgress.ts'
import type { RoutineId } from '../records/routines.ts'
import { isUnfinishedCaptureStep } from '../records/taskCapture.ts'
import { routineProblemForFailure } from './routineProblem.ts'
import {
  routineOfStep,
  settledTargets,
  substituteReceipt,
  withEarlierReceipts,
} from './stepReceipts.ts'

/** What is said of work that was cut off. It goes on by itself, unless routines are paused. */
export const recoveringText = 'Saved results are kept. Unfinished work is being recovered.'
export const pausedRecoveryText =
  'Saved results are kept. Unfinished work waits for you to resume routines.'

/** Ends an automatic retry that the application's end cut off; other runs stay as they are. */
export function settleInterruptedRetry(
  occurrence: RoutineOccurrence,
  now: Date,
): RoutineOccurrence {
  const { retry, stepReceipts, startedAt, scheduledFor } = occurrence
  if (!retry?.automatic) return occurrence
  const receipt = stepReceipts.find(({ stepId }) => stepId === retry.stepId)
  // Without a receipt for the step nothing counts as done, and all targets of the retry remain.
  const done = receipt ? settledTargets(receipt) : []
  const remaining = retry.targetIds.filter((id) => !done.includes(id))
  // An empty list of targets leaves nothing remaining as well, so its length is checked first:
  // such a retry has no proof of being done. An unfinished capture step anywhere in the run also
  // keeps it open.
  const isDone =
    retry.targetIds.length > 0 &&
    remaining.length === 0 &&
    !stepReceipts.some(isUnfinishedCaptureStep)
  if (isDone) return recovered(occurrence, now)

  const completedAt = now.toISOString()
  // Repairs, actions and counts of the earlier receipt are carried over, so that they aren't lost
  // with it. For targets ['a', 'b'] with a settled, completedTargetIds is ['a'], and
  // failedTargetIds and automaticRetryTargetIds are both ['b']. With nothing remaining,
  // automaticRetryTargetIds is left out rather than set to an empty list.
  const interrupted = substituteReceipt({
    ...(receipt && {
      repairReceiptIds: receipt.repairReceiptIds,
      actionReceiptIds: receipt.actionReceiptIds,
      counts: receipt.counts,
    }),
    stepId: retry.stepId,
    title: receipt?.title ?? 'Routine recovery',
    outcome: 'failed',
    summary: 'Recovery was interrupted. Saved results are kept.',
    startedAt: startedAt ?? scheduledFor,
    completedAt,
    completedTargetIds: done,
    failedTargetIds: remaining,
    issueCode: 'runtime-unavailable',
    retryable: true,
    problem: {
      code: 'interrupted',
      summary: 'Recovery was interrupted when the app closed',
      resolution: 'Retry the unfinished work. Saved results are kept.',
      action: 'retry',
      automaticRetry: true,
      ...(remaining.length > 0 && { automaticRetryTargetIds: remaining }),
    },
  })
  return {
    ...occurrence,
    state: 'failed',
    completedAt,
    attention: 'failure',
    message: 'Automatic recovery was interrupted when the app closed.',
    stepReceipts: withEarlierReceipts(stepReceipts, [interrupted]),
  }
}

/**
 * Ends a run that the application's end cut off while it changed the user's documents. Steps that
 * are not proven complete count as unverified, so that recovery compares them with the documents.
 */
export function reconcileInterruptedOccurrence(
  occurrence: RoutineOccurrence,
  now: Date,
): RoutineOccurrence {
  // The Set keeps a routine that is listed twice from getting two substitute receipts. A proven
  // routine adds nothing, so an empty result means that the whole run is done.
  const unsettled = [...new Set(occurrence.routineIds)].flatMap((routineId) => {
    const receipts = occurrence.stepReceipts.filter(
      ({ stepId }) => routineOfStep(occurrence, stepId) === routineId,
    )
    return isRoutineProven(occurrence, routineId, receipts)
      ? []
      : [unverifiedReceipt(occurrence, routineId, receipts, now)]
  })
  if (!unsettled.length) return recovered(occurrence, now)
  return {
    ...occurrence,
    state: 'failed',
    completedAt: now.toISOString(),
    attention: 'partial',
    message: 'Reconciling saved work after restart.',
    stepReceipts: withEarlierReceipts(occurrence.stepReceipts, unsettled),
  }
}

/** Whether the receipts of a routine prove that it has done all its work. */
export function isRoutineProven(
  { generation = 0 }: RoutineOccurrence,
  routineId: RoutineId,
  receipts: StepReceipt[],
) {
  // Both halves are needed. The first asks for a completed receipt of the routine's own step,
  // which also rules out a routine without receipts, since every() is true for an empty list. The
  // second lets no other step spoil the proof: unless skipped, each must be completed and verified
  // for this run's generation. In a run of generation 2, a receipt verified for generation 1
  // fails.
  return (
    receipts.some(
      (receipt) =>
        receipt.stepId === routineId &&
        receipt.outcome === 'completed' &&
        !isUnfinishedCaptureStep(receipt),
    ) &&
    receipts.every(
      ({ outcome, verification }) =>
        outcome === 'skipped' ||
        (outcome === 'completed' &&
          verification?.status === 'verified' &&
          verification.generation === generation),
    )
  )
}

function unverifiedReceipt(
  occurrence: RoutineOccurrence,
  routineId: RoutineId,
  receipts: StepReceipt[],
  now: Date,
) {
  const { startedAt, scheduledFor, targetIds } = occurrence
  // A receipt that tells of trouble says more than a completed one, so the latest of those is
  // preferred, whichever step it belongs to. If there is none, the latest receipt of the routine's
  // own step serves, and failing that, only the defaults below.
  const last: Partial<StepReceipt> | undefined =
    receipts.findLast(({ outcome }) => outcome !== 'completed' && outcome !== 'skipped') ??
    receipts.findLast(({ stepId }) => stepId === routineId)
  // The old verification must not pass into a receipt that declares the work unverified.
  const { verification: _, ...kept } = last ?? {}
  // The order matters: step, title and start are defaults that the kept receipt overrides, while
  // the fields after the spread override the kept receipt. An empty list of failed targets falls
  // back to all targets of the run.
  return substituteReceipt({
    stepId: routineId,
    title: 'Interrupted saved work',
    startedAt: startedAt ?? scheduledFor,
    ...kept,
    outcome: 'partial',
    summary: 'Saved changes are being reconciled before resuming.',
    completedAt: now.toISOString(),
    counts: { ...kept.counts, unverifiedEffects: 1 },
    failedTargetIds: kept.failedTargetIds?.length ? kept.failedTargetIds : targetIds,
    issueCode: kept.issueCode ?? 'operation-failed',
    retryable: false,
    problem: kept.problem ?? routineProblemForFailure(routineId, null, true),
  })
}

function recovered(occurrence: RoutineOccurrence, now: Date): RoutineOccurrence {
  return {
    ...occurrence,
    state: 'completed',
    completedAt: now.toISOString(),
    attention: 'none',
    message: 'Saved results recovered after restart.',
  }
}
