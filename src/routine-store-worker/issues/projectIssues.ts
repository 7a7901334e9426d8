import { compareTexts } from '../../shared/compareTexts.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import { buildRoutineIssues } from '../../shared/routines/buildRoutineIssues.ts'
import { isActiveOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import { isActive } from '../database/columns.ts'
import { committedRuns, type RoutineDatabase } from '../database/RoutineDatabase.ts'
import { withEarlierRuns } from './earlierRuns.ts'
import { readRetirements } from './retirements.ts'
import { readSettledTargets } from './settlements.ts'

/**
 * The notices of a workspace as its runs tell them now, in the order of their ids, and the runs that were
 * looked at. `earlier` are the notices as they were saved last.
 */
export function projectIssues(
  database: RoutineDatabase,
  workspaceId: string,
  earlier: RoutineIssue[] = [],
) {
  const rows = relevantRuns(database, workspaceId)
  const runs = rows.map(({ run }) => run)
  const issues = buildRoutineIssues(
    runs,
    workspaceId,
    readRetirements(database, workspaceId),
    readSettledTargets(database, workspaceId, runs),
  )
    .map((issue) =>
      withEarlierRuns(
        issue,
        earlier.find(({ id }) => id === issue.id),
      ),
    )
    .sort((a, b) => compareTexts(a.id, b.id))
  return { issues, runs: rows }
}

/** The runs that an issue rests on, which are marked as hot, and those that have not ended. */
function relevantRuns(database: RoutineDatabase, workspaceId: string) {
  // One query for each index: joined by OR or a plain UNION, SQLite goes through every run.
  const queries = ['runs', committedRuns].flatMap((table) => [
    `SELECT id FROM ${table} WHERE workspace = @workspaceId AND hot = 1`,
    `SELECT id FROM ${table} WHERE workspace = @workspaceId AND excluded = 0 AND ${isActive}`,
  ])
  const ids = database.sql
    .prepare(queries.join(' UNION ALL '))
    .pluck()
    .all({ workspaceId }) as string[]
  return database
    .readRuns(ids.sort(compareTexts))
    .filter(
      ({ row, run }) =>
        run.workspaceId === workspaceId &&
        row.excluded === 0 &&
        (row.hot === 1 || isActiveOccurrence(run)),
    )
}
