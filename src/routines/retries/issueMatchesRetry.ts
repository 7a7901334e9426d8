import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'

/** Whether a retry makes good what a notice complains of. */
export function issueMatchesRetry(run: RoutineOccurrence, issue: RoutineIssue) {
  const { retry, workspaceId, routineIds } = run
  const isOfStep =
    retry !== null &&
    issue.workspaceId === workspaceId &&
    routineIds.includes(issue.routineId) &&
    issue.stepId === retry.stepId
  if (!isOfStep) return false
  if (!retry.targetIds.length) {
    return issue.targetIds.length === 0 && issue.occurrenceId === retry.sourceOccurrenceId
  }
  const shared = retry.targetIds.filter((id) => issue.targetIds.includes(id))
  // The targets of a notice may have failed in several runs.
  const isFromSource = (targetId: string) =>
    (issue.targetRecovery?.[targetId]?.sourceOccurrenceId ?? issue.occurrenceId) ===
    retry.sourceOccurrenceId
  return shared.length > 0 && shared.every(isFromSource)
}
