/*
 * Puts one routine's changed preference into the saved list of its workspace and carries out what
 * follows from it. The old entry is looked up first, because the revision bump, the ending of
 * sign-in recoveries and the check of active runs each compare old with new. The caller gets back
 * the preference as stored.
 */
import type { RoutinePreference } from '../../shared/records/routines.ts'
import { needsReadmission } from '../../shared/routines/occurrenceAdmission.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { activeRuns } from './activeRuns.ts'
import { bumpPreferenceRevisions } from './patchPreference.ts'
import { saveOccurrence } from './saveOccurrence.ts'
import { supersedeAuthorization } from './supersedeAuthorization.ts'

/** Saves a preference inside a write, and ends what it no longer allows. */
export function savePreference(
  database: RoutineDatabase,
  next: RoutinePreference,
  hasNewDefault?: boolean,
) {
  const { workspaceId, routineId, updatedAt } = next
  database.bindWorkspace(workspaceId)
  const saved = database.config(`preferences:${workspaceId}`) ?? []
  const previous = saved.find((preference) => preference.routineId === routineId)
  const preference = bumpPreferenceRevisions(previous, next, hasNewDefault)
  supersedeAuthorization(database, previous, preference)
  // `previous` is the very object found in `saved`, so comparing by identity drops just that
  // entry. For a first save nothing is dropped.
  database.put(`preferences:${workspaceId}`, [
    ...saved.filter((other) => other !== previous),
    preference,
  ])
  for (const run of activeRuns(database, workspaceId)) {
    if (!needsReadmission(run, previous, preference)) continue
    saveOccurrence(database, {
      ...run,
      state: 'cancelled',
      completedAt: updatedAt,
      interruptionReason: 'user-cancelled',
      attention: 'none',
      message: 'Stopped because routine settings changed.',
    })
  }
  return preference
}
