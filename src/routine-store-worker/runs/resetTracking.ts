import type { RoutineTrackingResetResult } from '../../shared/records/routineOverview.ts'
import { isActive } from '../database/columns.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { reproject } from '../issues/savedIssues.ts'
import { pendingWork } from '../work/pendingWork.ts'
import { stopLinkedWork } from '../work/stopLinkedWork.ts'
import { pruneResultHeads } from './resultHeads.ts'

/** Forgets all runs of a workspace but those that run, or that the scheduler is about to start. */
export function resetTracking(
  database: RoutineDatabase,
  workspaceId: string,
  resetAt: string,
  keptOccurrenceIds: string[],
): RoutineTrackingResetResult {
  return database.transaction(() => {
    database.bindWorkspace(workspaceId)
    // A row that is still damaged when it changes would make the whole write fail.
    database.records.repairDamaged()
    const kept = { workspaceId, kept: JSON.stringify(keptOccurrenceIds) }
    const cancelledCount = database.sql
      .prepare(`SELECT count(*) FROM runs AS run WHERE ${isForgotten} AND ${isActive}`)
      .pluck()
      .get(kept) as number
    // Years of runs have ended long ago, and few have work that is still open.
    const openWorks = pendingWork(database, workspaceId).map(({ id }) => id)
    const withOpenWork = database.sql
      .prepare(
        `SELECT DISTINCT run.id FROM work_links JOIN runs AS run ON run.id = occurrence_id
          WHERE work_id IN (SELECT value FROM json_each(@openWorks)) AND ${isForgotten}`,
      )
      .pluck()
      .all({ ...kept, openWorks: JSON.stringify(openWorks) }) as string[]
    const { changes: clearedCount } = database.sql
      .prepare(`UPDATE runs AS run SET excluded = 1, hot = 0 WHERE ${isForgotten}`)
      .run(kept)
    for (const id of withOpenWork) stopLinkedWork(database, id, 'superseded', resetAt)
    database.put(`reset:${workspaceId}`, resetAt)
    pruneResultHeads(database, workspaceId)
    reproject(database, workspaceId)
    return { clearedCount, cancelledCount, resetAt }
  })
}

const isForgotten = `run.workspace = @workspaceId AND run.excluded = 0 AND run.state <> 'running'
  AND run.id NOT IN (SELECT value FROM json_each(@kept))
  AND NOT EXISTS (SELECT 1 FROM quarantine WHERE kind = 'run' AND id = run.id)`
