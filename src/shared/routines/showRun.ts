import type { RoutineOccurrence } from '../records/routineOccurrence.ts'
import type { StepReceipt } from '../records/routineProgress.ts'
import type { RoutineId } from '../records/routines.ts'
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
export function isWholeRun({ retry, targetIds }: RoutineOccurrence) {
  return (!retry || retry.discovery === true) && targetIds.length === 0
}
