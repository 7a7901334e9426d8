import type { IssueSettlement } from '../../shared/node/routineStore/issueSettlement.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import { isLater } from '../../shared/routines/IssueEntries.ts'
import { narrowIssueTargets } from '../../shared/routines/narrowIssueTargets.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'

/** What later work is known to have done of the things that issues complain of. */
export function settlementsFor(
  database: RoutineDatabase,
  issues: RoutineIssue[],
): IssueSettlement[] {
  const read = database.sql.prepare(
    `SELECT workspace AS workspaceId, issue_id AS issueId, target_id AS targetId,
        completed_at AS completedAt
      FROM settlements WHERE workspace = ? AND issue_id = ?`,
  )
  return issues.flatMap(({ workspaceId, id }) => read.all(workspaceId, id) as IssueSettlement[])
}

/** The issues without what was done since they were last seen. */
export function applySettlements(issues: RoutineIssue[], settlements: IssueSettlement[]) {
  return issues.flatMap((issue) => {
    const settled = settlements.filter(
      ({ workspaceId, issueId, targetId, completedAt }) =>
        workspaceId === issue.workspaceId &&
        issueId === issue.id &&
        isLater(completedAt, lastSeenAt(issue, targetId)),
    )
    if (!issue.targetIds.length) {
      return settled.some(({ targetId }) => targetId === null) ? [] : [issue]
    }
    const open = issue.targetIds.filter((id) => !settled.some(({ targetId }) => targetId === id))
    if (open.length === issue.targetIds.length) return [issue]
    return open.length ? [narrowIssueTargets(issue, open)] : []
  })
}

/** When an issue, or one target of it, was last seen. */
export function lastSeenAt(issue: RoutineIssue, targetId: string | null) {
  return (targetId !== null && issue.targetLastSeenAt?.[targetId]) || issue.lastSeenAt
}
