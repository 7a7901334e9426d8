/*
 * Holds the checks that saveOccurrence makes before it writes a run. Each returns nothing when the
 * run may be saved, and otherwise throws a ProductError with the code 'cancelled'.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutinePreference } from '../../shared/records/routines.ts'

/** Refuses a run that was admitted under settings that have changed since. */
export function assertPreferenceRevision(run: RoutineOccurrence, preferences: RoutinePreference[]) {
  const { admittedPreferenceRevision, admittedAutomaticRevision, routineIds, state } = run
  const isStopped = state === 'cancelled' || state === 'skipped'
  // Stopped runs pass, so that a cancel or skip can still be saved after the settings have
  // changed.
  if (admittedPreferenceRevision === undefined || isStopped) return
  const preference = preferences.find(({ routineId }) => routineId === routineIds[0])
  // A revision missing from the preference counts as 0, so a run admitted at 0 stays current until
  // the first change. A run with several routines that carries an admitted revision is never
  // current.
  const isCurrent =
    routineIds.length === 1 &&
    preference !== undefined &&
    admittedPreferenceRevision === (preference.profileRevision ?? 0) &&
    (admittedAutomaticRevision === undefined ||
      admittedAutomaticRevision === (preference.controlRevision ?? 0))
  if (!isCurrent) {
    throw new ProductError('cancelled', 'Routine settings changed before this work could commit.')
  }
}

/** Refuses a save that comes from an earlier turn, or that changes the AI account of a run. */
export function assertDispatchCurrent(
  stored: RoutineOccurrence | undefined,
  next: RoutineOccurrence,
  bindsRuntime = false,
) {
  if (!stored?.runtimeBinding && next.runtimeBinding && !bindsRuntime) {
    throw new ProductError('cancelled', 'Runtime identity requires atomic admission.')
  }
  // Once bound, a run must repeat the same binding in each save, along with the profile that
  // belongs to it.
  if (stored?.runtimeBinding) {
    const isKept =
      isSameJson(stored.runtimeBinding, next.runtimeBinding) &&
      isSameJson(next.requestedProfile, stored.runtimeBinding.profile)
    if (!isKept) {
      throw new ProductError('cancelled', 'The admitted provider identity cannot be changed.')
    }
  }
  // Equal turns pass, since one turn saves many times.
  if (stored && (stored.dispatch?.turn ?? 0) > (next.dispatch?.turn ?? 0)) {
    throw new ProductError('cancelled', 'This routine dispatch has ended.')
  }
}
