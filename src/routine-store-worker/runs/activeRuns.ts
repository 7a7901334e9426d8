import { isActiveOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import { isActive } from '../database/columns.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'

/** The tracked runs of a workspace that have not ended. */
export function activeRuns(database: RoutineDatabase, workspaceId: string) {
  return database.runs(
    `workspace = ? AND excluded = 0 AND ${isActive}`,
    [workspaceId],
    ({ excluded }, run) =>
      excluded === 0 && run.workspaceId === workspaceId && isActiveOccurrence(run),
  )
}
