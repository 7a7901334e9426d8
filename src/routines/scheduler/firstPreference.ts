/*
 * Builds the first settings of a routine from its built-in definition: enabled unless it is one of
 * the two LinkedIn routines, and with no run profile chosen.
 */
import { isFreshnessRoutine } from '../../shared/records/routineProgress.ts'
import type { RoutineId, RoutinePreference } from '../../shared/records/routines.ts'
import { BuiltInRoutines } from '../../shared/routines/BuiltInRoutines.ts'

/** How a routine is set until the user changes it. */
export function firstPreference(
  workspaceId: string,
  routineId: RoutineId,
  now: string,
): RoutinePreference {
  // The definition has to exist: a routineId that BuiltInRoutines lacks throws at defaultSchedule.
  return {
    schemaVersion: 1,
    workspaceId,
    routineId,
    enabled: routineId !== 'linkedin-messages' && routineId !== 'linkedin-content-pulse',
    schedule: BuiltInRoutines.find(({ id }) => id === routineId)!.defaultSchedule,
    runProfile: null,
    catchUpOnStartup: true,
    catchUpOnResume: true,
    adaptiveRefresh: isFreshnessRoutine(routineId),
    initializedAt: now,
    updatedAt: now,
  }
}
