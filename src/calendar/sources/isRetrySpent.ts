import { RoutineStageError } from '../../runtime/RoutineStageError.ts'

/** Whether a retry was refused since too many were made; the work then goes on in another run. */
export function isRetrySpent(refusal: unknown) {
  return refusal instanceof RoutineStageError && refusal.failureCode === 'budget-reached'
}
