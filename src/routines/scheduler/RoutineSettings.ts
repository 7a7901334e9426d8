/*
 * Keeps one stored preference for each built-in routine and ties its schedule to the current time
 * zone. Reading and repairing are apart: one path only looks at the store and fails while
 * something is missing, the other creates or updates what it needs first. A change takes the
 * repairing path, so the store gets complete defaults to fall back on. No preferences are held
 * here; each call asks the store again.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type {
  RoutineId,
  RoutinePreference,
  RoutinePreferenceChange,
} from '../../shared/records/routines.ts'
import { BuiltInRoutines } from '../../shared/routines/BuiltInRoutines.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import { firstPreference } from './firstPreference.ts'

interface Needs {
  workspaceId: string
  clock: SystemClock
  timeZone(): string
  store: Pick<RoutineStore, 'preferences' | 'changePreference'>
}

/** The user's settings of every routine. */
export class RoutineSettings {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Makes those that are missing. In a new time zone, the schedules count from now on. */
  async ensure(): Promise<RoutinePreference[]> {
    const { workspaceId, store } = this.#needs
    const stored = await store.preferences(workspaceId)
    const ensured: RoutinePreference[] = []
    for (const { id } of BuiltInRoutines) {
      const preference = stored.find(({ routineId }) => routineId === id)
      // One after the other, so the result has the order of the built-in routines. Stored
      // preferences of other routines are left out.
      ensured.push(await this.#ensureOne(id, preference))
    }
    return ensured
  }

  async ensureFor(routineId: RoutineId) {
    const preferences = await this.ensure()
    // The assertion holds as long as the id belongs to a built-in routine, since there is an entry
    // for each of those.
    return preferences.find((preference) => preference.routineId === routineId)!
  }

  /** As they are stored: a screen must not wait for anything to be made. */
  async read() {
    const { workspaceId, store } = this.#needs
    const stored = await store.preferences(workspaceId)
    // One missing routine is enough to refuse the whole list, so a caller never gets a partial
    // one.
    if (BuiltInRoutines.every(({ id }) => stored.some(({ routineId }) => routineId === id))) {
      return stored
    }
    throw new ProductError('runtime-unavailable', 'Routine settings are loading.')
  }

  /** The store also stops the waiting runs that the new settings don't allow. */
  async change(routineId: RoutineId, change: Omit<RoutinePreferenceChange, 'defaults'>) {
    const preference = await this.ensureFor(routineId)
    return this.#needs.store.changePreference({
      defaults: { ...preference, updatedAt: this.#now() },
      ...change,
    })
  }

  async #ensureOne(routineId: RoutineId, preference: RoutinePreference | undefined) {
    const { timeZone, store } = this.#needs
    const scheduleTimezone = timeZone()
    // The usual case, which writes nothing. It makes it cheap to go through here before each
    // change.
    if (preference?.scheduleTimezone === scheduleTimezone) return preference
    const now = this.#now()
    const { current } = await store.changePreference(
      preference
        ? {
            defaults: { ...preference, updatedAt: now },
            patch: { scheduleTimezone, ...(preference.scheduleTimezone && { initializedAt: now }) },
          }
        : {
            defaults: {
              ...firstPreference(this.#needs.workspaceId, routineId, now),
              scheduleTimezone,
            },
            patch: {},
          },
    )
    return current
  }

  #now() {
    return this.#needs.clock.now().toISOString()
  }
}
