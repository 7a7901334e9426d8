import type { IssueSettlement } from '../../shared/node/routineStore/issueSettlement.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import { isLater, type SettledTarget } from '../../shared/routines/IssueEntries.ts'
import { pendingTargetFailureReceipts } from '../../shared/routines/pendingTargetFailureReceipts.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { recordManualSettlement } from '../metrics/manualInterventions.ts'
import { lastSeenAt } from './issueTargets.ts'

/** What is known to have been done since of what runs have failed on. */
export function readSettledTargets(
  database: RoutineDatabase,
  workspaceId: string,
  runs: RoutineOccurrence[],
) {
  const failed = runs
    .flatMap((run) => [...run.stepReceipts, ...pendingTargetFailureReceipts(run)])
    .flatMap(({ failedTargetIds }) => failedTargetIds)
  const keys = [...new Set([null, ...failed])].map((targetId) => JSON.stringify(targetId))
  return database.sql
    .prepare(
      `SELECT issue_id AS issueId, target_id AS targetId, completed_at AS completedAt
        FROM settlements
        WHERE workspace = ? AND target_key IN (SELECT value FROM json_each(?))`,
    )
    .all(workspaceId, JSON.stringify(keys)) as SettledTarget[]
}

/**
 * Saves settlements of issues as they stand now, except where a later one is known. `manualRun` is
 * the run that earned them when the user started it.
 */
export function persistSettlements(
  database: RoutineDatabase,
  settlements: IssueSettlement[],
  issues: RoutineIssue[],
  manualRun?: RoutineOccurrence,
) {
  const save = database.sql.prepare(
    `INSERT INTO settlements VALUES (@workspaceId, @issueId, @targetKey, @targetId, @completedAt,
        @time, @sourceId)
      ON CONFLICT (workspace, issue_id, target_key) DO UPDATE
        SET completed_at = @completedAt, observed_time = @time, source_id = @sourceId
        WHERE @time > observed_time`,
  )
  for (const settlement of settlements) {
    const issue = issues.find((one) => settles(settlement, one))
    if (!issue) continue
    const { changes } = save.run({
      ...settlement,
      targetKey: JSON.stringify(settlement.targetId),
      time: Date.parse(settlement.completedAt),
      sourceId: issue.occurrenceId,
    })
    if (changes && manualRun) recordManualSettlement(database, manualRun, settlement, issue)
  }
}

/** Whether a settlement is about an issue, or a target of it, as it was last seen. */
function settles(
  { workspaceId, issueId, targetId, completedAt }: IssueSettlement,
  issue: RoutineIssue,
) {
  return (
    workspaceId === issue.workspaceId &&
    issueId === issue.id &&
    (targetId === null ? !issue.targetIds.length : issue.targetIds.includes(targetId)) &&
    isLater(completedAt, lastSeenAt(issue, targetId))
  )
}
