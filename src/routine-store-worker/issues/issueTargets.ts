import type { RoutineIssue } from '../../shared/records/routineOverview.ts'

// An issue tells these of each of its targets; what it tells of itself holds for all others.

export function lastSeenAt(issue: RoutineIssue, targetId: string | null) {
  return (targetId !== null && issue.targetLastSeenAt?.[targetId]) || issue.lastSeenAt
}

/** The source that could not be read, if the failure was about one. */
export function sourceAccessOf({ targetRecovery, problem }: RoutineIssue, targetId: string) {
  return targetRecovery?.[targetId]?.problem?.sourceAccess ?? problem?.sourceAccess
}
