/*
 * Keeps single values of a workspace in the database's config, under keys made of a kind and the
 * workspace id, so that workspaces don't mix. Only the revision is shared by the whole store.
 * Numbers that were never stored read as 0, and missing preferences as an empty list.
 */
import { ProductError } from '../shared/errors/ProductError.ts'
import type { RoutineStoreOperations } from '../shared/node/routineStore/RoutineStoreOperations.ts'
import type { RoutineDatabase } from './database/RoutineDatabase.ts'

type Operations = Pick<
  RoutineStoreOperations,
  | 'revision'
  | 'generation'
  | 'preferences'
  | 'preferencesInitialized'
  | 'trackingResetAt'
  | 'maintenanceEligibleAt'
  | 'readCursor'
  | 'writeCursor'
>

/** The values that the store keeps of a workspace beside its runs. */
export function workspaceValueOperations(database: RoutineDatabase): Operations {
  return {
    revision: () => database.config('revision') ?? 0,
    generation: (workspaceId) => database.config(`generation:${workspaceId}`) ?? 0,

    preferences(workspaceId) {
      const preferences = database.config(`preferences:${workspaceId}`) ?? []
      const resetAt = database.config(`reset:${workspaceId}`)
      // What a reset has forgotten must not become due again.
      return preferences.map((preference) =>
        resetAt && Date.parse(resetAt) > Date.parse(preference.initializedAt)
          ? { ...preference, initializedAt: resetAt }
          : preference,
      )
    },
    preferencesInitialized: (workspaceId) =>
      database.config(`preferences-initialized:${workspaceId}`) === true,

    trackingResetAt: (workspaceId) => database.config(`reset:${workspaceId}`),
    maintenanceEligibleAt: (workspaceId) => database.config(`active-maintenance:${workspaceId}`),

    readCursor: (workspaceId, key) => database.config(`cursor:${workspaceId}:${key}`) ?? 0,
    writeCursor(workspaceId, key, value) {
      database.transaction(() => {
        database.bindWorkspace(workspaceId)
        // NaN and Infinity would pass through the rounding below unchanged, so they are refused
        // first.
        if (!Number.isFinite(value)) {
          throw new ProductError('validation-failed', 'Invalid routine cursor.')
        }
        // Cursors are whole and not negative: 7.9 is stored as 7, and -3 as 0.
        database.put(`cursor:${workspaceId}:${key}`, Math.max(0, Math.floor(value)))
      })
    },
  }
}
