import type { RoutineTrackingResetResult } from '../../shared/records/routineOverview.ts'
import { isActiveOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { reproject } from '../issues/savedIssues.ts'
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
    const kept = new Set(keptOccurrenceIds)
    const forgotten = database
      .runs(
        `workspace = ? AND excluded = 0 AND state <> 'running'`,
        [workspaceId],
        ({ excluded, state }) => excluded === 0 && state !== 'running',
      )
      .filter(({ occurrenceId }) => !kept.has(occurrenceId))
    const exclude = database.sql.prepare('UPDATE runs SET excluded = 1, hot = 0 WHERE id = ?')
    for (const { occurrenceId } of forgotten) {
      exclude.run(occurrenceId)
      stopLinkedWork(database, occurrenceId, 'superseded', resetAt)
    }
    database.put(`reset:${workspaceId}`, resetAt)
    pruneResultHeads(database, workspaceId)
    reproject(database, workspaceId)
    const unfinished = forgotten.filter(isActiveOccurrence)
    return { clearedCount: forgotten.length, cancelledCount: unfinished.length, resetAt }
  })
}
