import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { DependencyIncident } from '../../shared/node/supervision/dependencyIncident.ts'
import type { RecoveryEpisode } from '../../shared/node/supervision/recoveryEpisode.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import { incidentId } from './dependencyKeys.ts'

/** Where recoveries are written down, and the time that counts for them. */
export interface RecoveryBooks {
  store: RoutineStore
  clock: Pick<SystemClock, 'now'>
}

/** The recovery of a work's present generation. */
export function episodeOf({ store }: RecoveryBooks, { id, generation }: WorkRecord) {
  return store.readSupervision('episode', `${id}:${generation}`)
}

/** What is wrong with the thing that an episode waits for. */
export function incidentOf(
  { store }: RecoveryBooks,
  { workspaceId, dependencyKey }: Pick<RecoveryEpisode, 'workspaceId' | 'dependencyKey'>,
) {
  return store.readSupervision('incident', incidentId(workspaceId, dependencyKey))
}

/** Whether an incident is over: the next failure begins a new one. */
export function isSettled({ state }: DependencyIncident) {
  return state === 'resolved' || state === 'obsolete'
}

/** Once the reason to tell the user is gone, the next one is told again. */
export function withEscalation(
  escalation: DependencyIncident['escalation'],
): Partial<DependencyIncident> {
  if (escalation !== 'none') return { escalation }
  return { escalation, acknowledgedEscalation: null, notifiedEscalation: null }
}
