import { isSameJson } from '../../shared/isSameJson.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'

/** Whether the settings still allow the work that new evidence has started by itself. */
export function evidenceControlsMatch(
  database: RoutineDatabase,
  { workspaceId, routineIds, sourceControls }: RoutineOccurrence,
) {
  const preferences = database.config(`preferences:${workspaceId}`) ?? []
  const preference = preferences.find(({ routineId }) => routineId === routineIds[0])
  return (
    preference?.enabled === true &&
    sourceControls !== undefined &&
    isSameJson(preference.runProfile, sourceControls.runProfile)
  )
}
