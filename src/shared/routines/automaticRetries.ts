import type { RoutineIssue } from '../records/routineOverview.ts'
import { allowsAutomaticRetry } from './allowsAutomaticRetry.ts'

/** How long after a failure each automatic attempt is due, in milliseconds. */
export const RetrySchedule = [60_000, 300_000, 900_000] as const

/** Whether nothing is left that a retry could make up for. */
export function isBeyondRecovery({ recoveryState }: RoutineIssue) {
  return recoveryState === 'expired' || recoveryState === 'retired'
}

/** Whether an issue may be retried without the user. */
export function isAutomaticallyRetryable(issue: RoutineIssue) {
  const { code, problem, targetIds, automaticRetryAttempts = 0 } = issue
  if (isBeyondRecovery(issue)) return false
  if (problem?.supervision) return !problem.supervision.userActionRequired
  if (issue.dismissed || !issue.retryable || lastingCodes.has(code)) return false
  if (automaticRetryAttempts >= RetrySchedule.length) return false
  const hasWork = targetIds.length
    ? automaticRetryTargets(issue).length > 0
    : problem?.automaticRetry === true
  return hasWork && (problem ? allowsAutomaticRetry(problem) : passingCodes.has(code))
}

/** The targets of an issue that still have an automatic attempt left. */
export function automaticRetryTargets(issue: RoutineIssue) {
  const { problem, targetIds, targetRecovery, automaticRetryAttempts = 0 } = issue
  const allowed = problem?.automaticRetryTargetIds
  return targetIds.filter((targetId) => {
    const recovery = targetRecovery?.[targetId]
    return (
      (!allowed || allowed.includes(targetId)) &&
      recovery?.automaticRetry !== false &&
      (recovery?.attempts ?? automaticRetryAttempts) < RetrySchedule.length
    )
  })
}

const lastingCodes = new Set<RoutineIssue['code']>([
  'operation-failed',
  'review-operation-unsafe',
  'repair-failed',
])

/** Failures without a problem that another attempt may mend. */
const passingCodes = new Set<RoutineIssue['code']>([
  'review-output-invalid',
  'review-evidence-invalid',
  'runtime-unavailable',
])
