import { isDeepStrictEqual } from 'node:util'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { MaintenanceRefresh } from '../../shared/records/routineProgress.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import { sameRunProfile } from '../../shared/records/runProfiles.ts'
import { isActiveOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import { sameTargets } from './sameTargets.ts'

/** The routines of which another run, asked for while one has begun, would do nothing more. */
const MergeableRoutines: readonly RoutineId[] = [
  'email-triage',
  'calendar-refresh',
  'daily-briefing',
  'working-picture',
  'linkedin-messages',
  'linkedin-content-pulse',
  'memory-tidy-daily',
]

/** Whether an existing run also does what a new one is asked for. */
export function canMergeOccurrence(existing: RoutineOccurrence, added: RoutineOccurrence) {
  const isComparable =
    isActiveOccurrence(existing) &&
    isDeepStrictEqual(admissionOf(existing), admissionOf(added)) &&
    hasSameProfile(existing, added) &&
    !standsAlone(existing) &&
    !standsAlone(added)
  if (!isComparable) return false

  const [done, asked] = [existing.maintenanceRefresh, added.maintenanceRefresh]
  if (asked) {
    return (
      done !== undefined &&
      includesAll(existing.targetIds, added.targetIds) &&
      includesDecisions(done, asked)
    )
  }
  return (
    !done &&
    (MergeableRoutines.includes(added.routineIds[0]!) || !hasBegun(existing)) &&
    sameTargets(existing.targetIds, added.targetIds)
  )
}

/** What must be equal, since it says under which settings and permissions a run works. */
function admissionOf(occurrence: RoutineOccurrence) {
  const { workspaceId, routineIds, policyVersion, rebuild = false } = occurrence
  const { generation = 0, admittedPreferenceRevision = 0 } = occurrence
  return { workspaceId, routineIds, policyVersion, rebuild, generation, admittedPreferenceRevision }
}

/** The user may ask with a profile that the existing run has meanwhile bound to an account. */
function hasSameProfile(existing: RoutineOccurrence, { requestedProfile }: RoutineOccurrence) {
  if (sameRunProfile(existing.requestedProfile, requestedProfile)) return true
  const selection = existing.runtimeBinding?.selection
  return (
    selection !== undefined &&
    !requestedProfile?.accountScope &&
    sameRunProfile(selection, requestedProfile)
  )
}

/** What has begun may have passed over what is new since; what only waits will see all of it. */
function hasBegun({ state, dispatch }: RoutineOccurrence) {
  return state === 'running' || (dispatch?.turn ?? 0) > 0
}

/** Whether a run has a scope of its own, which no other run shares. */
function standsAlone({ origin, setup, retry, historyRange }: RoutineOccurrence) {
  return origin === 'setup' || origin === 'retry' || Boolean(setup || retry || historyRange)
}

function includesDecisions(done: MaintenanceRefresh, asked: MaintenanceRefresh) {
  return asked.decisions.every(({ decisionId, revision, targetIds }) =>
    done.decisions.some(
      (decision) =>
        decision.decisionId === decisionId &&
        decision.revision === revision &&
        includesAll(decision.targetIds, targetIds),
    ),
  )
}

function includesAll(targetIds: readonly string[], wanted: readonly string[]) {
  return wanted.every((targetId) => targetIds.includes(targetId))
}
