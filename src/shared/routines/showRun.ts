import type { RoutineOccurrence } from '../records/routineOccurrence.ts'
import type { StepReceipt } from '../records/routineProgress.ts'
import { isMemoryReview, type RoutineId } from '../records/routines.ts'
import { accessScopeKey, issueStepKey } from './issueKeys.ts'
import { isActiveOccurrence } from './occurrenceAdmission.ts'
import { pendingTargetFailureReceipts } from './pendingTargetFailureReceipts.ts'
import { receiptsWithProblems, routineOfStep } from './stepReceipts.ts'
import { completedTargets } from './targetCompletion.ts'

export interface ShownStep {
  receipt: StepReceipt
  routineId: RoutineId
  stepKey: string
  /** The targets that it completed for good. */
  completed: string[]
}

/** A run with what its notices are found by. */
export interface ShownRun {
  occurrence: RoutineOccurrence
  accessScope: string
  /** It was about all that its routines cover. */
  isWhole: boolean
  steps: ShownStep[]
}

export function showRun(occurrence: RoutineOccurrence): ShownRun {
  const accessScope = accessScopeKey(occurrence)
  const receipts = isActiveOccurrence(occurrence)
    ? pendingTargetFailureReceipts(occurrence)
    : receiptsWithProblems(occurrence)
  return {
    occurrence,
    accessScope,
    isWhole: isWholeRun(occurrence),
    steps: receipts.map((receipt) => {
      const routineId = routineOfStep(occurrence, receipt.stepId)
      return {
        receipt,
        routineId,
        stepKey: issueStepKey(routineId, accessScope, receipt),
        completed: completedTargets(occurrence, receipt),
      }
    }),
  }
}

/** Whether a run was about all that its routines cover. */
export function isWholeRun(run: RoutineOccurrence) {
  return (!run.retry || run.retry.discovery === true) && limitsOf(run).length === 0
}

/**
 * The targets that were all that a run had to do. Those of a memory review say only which documents it
 * has chosen by itself, unless it checks recommendations again.
 */
export function limitsOf({ routineIds, targetIds, maintenanceRefresh }: RoutineOccurrence) {
  return routineIds.some(isMemoryReview) && !maintenanceRefresh ? [] : targetIds
}
