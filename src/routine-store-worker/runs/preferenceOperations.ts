/*
 * Seeds the routine settings of a workspace once and then changes them one routine at a time.
 * Input is parsed before the transaction begins, and the reading and writing happen together
 * inside it. A change is merged into the saved preference first and saved only if that gave
 * something new; the answer holds the preference before and after.
 */
import * as z from 'zod'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineStoreOperations } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import {
  routinePreferenceChangeSchema,
  routinePreferenceSchema,
} from '../../shared/records/routines.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { patchPreference } from './patchPreference.ts'
import { savePreference } from './savePreference.ts'

type Operations = Pick<RoutineStoreOperations, 'initializePreferences' | 'changePreference'>

export function preferenceOperations(database: RoutineDatabase): Operations {
  return {
    initializePreferences(workspaceId, given) {
      const preferences = z.array(routinePreferenceSchema).parse(given)
      if (preferences.some((preference) => preference.workspaceId !== workspaceId)) {
        throw new ProductError(
          'validation-failed',
          'Routine configuration belongs to another workspace.',
        )
      }
      database.transaction(() => {
        database.bindWorkspace(workspaceId)
        if (database.config(`preferences-initialized:${workspaceId}`)) return false
        // Settings that were saved before the first seeding win over the given ones. The mark
        // below is set either way, so later calls stop at the check above.
        if (database.config(`preferences:${workspaceId}`) === null) {
          database.put(`preferences:${workspaceId}`, preferences)
        }
        database.put(`preferences-initialized:${workspaceId}`, true)
        return true
      })
    },

    changePreference(given) {
      const change = routinePreferenceChangeSchema.parse(given)
      const { workspaceId, routineId } = change.defaults
      const read = () => {
        const preferences = database.config(`preferences:${workspaceId}`)
        return preferences?.find((preference) => preference.routineId === routineId)
      }
      const changed = database.transaction(() => {
        const previous = read()
        const next = patchPreference(previous, change)
        // Compares identity, not content: the merge hands back the saved object itself when
        // nothing changes. The callback then gives false and nothing is saved.
        return (
          next !== previous && {
            previous: previous ?? null,
            current: savePreference(database, next, change.hasNewDefault),
          }
        )
      })
      if (changed) return changed
      // Never empty here, as the merge can only return the previous preference if there was one.
      const current = read()!
      return { previous: current, current }
    },
  }
}
