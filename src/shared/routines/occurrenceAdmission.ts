import type { RoutineOccurrence } from '../records/routineOccurrence.ts'
import { ActiveRoutineStates, type RoutinePreference } from '../records/routines.ts'
import { sameRunProfile } from '../records/runProfiles.ts'

type Admission = Pick<RoutineOccurrence, 'setup' | 'origin' | 'trigger' | 'retry'>

/** Whether the user asked for a run, or for a retry of it. */
export function isAskedFor({ origin, trigger, retry }: Admission) {
  return origin === 'manual' || trigger === 'manual' || retry?.automatic === false
}

/** Whether the system started a run by itself: it ends when its routine is switched off. */
export function isAutomaticOccurrence({ setup, origin, trigger, retry }: Admission) {
  if (setup) return false
  return (origin === 'normal' && trigger !== 'manual') || retry?.automatic === true
}

export function isActiveOccurrence({ state }: Pick<RoutineOccurrence, 'state'>) {
  return ActiveRoutineStates.some((active) => active === state)
}

/** Whether an active run must stop and be admitted again, since its routine's settings changed. */
export function needsReadmission(
  occurrence: RoutineOccurrence,
  previous: RoutinePreference | undefined,
  preference: RoutinePreference,
) {
  const isConcerned =
    occurrence.workspaceId === preference.workspaceId &&
    occurrence.routineIds.includes(preference.routineId) &&
    isActiveOccurrence(occurrence)
  if (!isConcerned) return false

  const { enabled, runProfile, profileRevision } = preference
  const isAutomatic = isAutomaticOccurrence(occurrence)
  if (previous && previous.profileRevision !== profileRevision) return true
  if (previous && previous.enabled !== enabled && isAutomatic) return true
  return (
    isAutomatic &&
    occurrence.sourceRevision !== undefined &&
    (!enabled || !sameRunProfile(occurrence.sourceControls?.runProfile, runProfile))
  )
}
