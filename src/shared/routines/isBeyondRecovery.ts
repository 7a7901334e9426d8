import type { RoutineIssue } from '../records/routineOverview.ts'

/** Whether nothing is left that a retry could make up for. */
export function isBeyondRecovery({ recoveryState }: RoutineIssue) {
  return recoveryState === 'expired' || recoveryState === 'retired'
}
