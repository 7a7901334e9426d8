/*
 * Fills a routine database with many finished records in a single transaction: it binds the
 * workspace, inserts each run and only then derives the issues, once for all runs.
 */
import type { RoutineDatabase } from '../src/routine-store-worker/database/RoutineDatabase.ts'
import { columnsOf } from '../src/routine-store-worker/database/recordRows.ts'
import { reproject } from '../src/routine-store-worker/issues/savedIssues.ts'
import type { RoutineOccurrence } from '../src/shared/records/routineOccurrence.ts'

/** Stores the runs of months at once, as they would have been stored one by one. */
export function keepRuns(
  database: RoutineDatabase,
  workspaceId: string,
  runs: Iterable<RoutineOccurrence>,
) {
  database.transaction(() => {
    database.bindWorkspace(workspaceId)
    // The values go in by position, so their order must be that of the table's columns.
    const insert = database.sql.prepare(
      `INSERT INTO runs VALUES (@id, @workspace, @state, @scheduled, @result_time, @completed, @routine,
        @message, 0, 0, @hot, @payload)`,
    )
    for (const run of runs) {
      // SQLite takes no booleans through this driver, hence 1 or 0.
      const hot = Number(run.state === 'partial')
      insert.run({ ...columnsOf(run), hot, payload: JSON.stringify(run) })
    }
    reproject(database, workspaceId)
  })
}
