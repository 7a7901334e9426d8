import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { DependencyIncident } from '../../shared/node/supervision/dependencyIncident.ts'
import type { RecoveryEpisode } from '../../shared/node/supervision/recoveryEpisode.ts'
import {
  completionRetentionPin,
  type WorkRecord,
} from '../../shared/node/supervision/workRecord.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import { incidentId } from './dependencyKeys.ts'

export interface RecoveryBooks {
  store: RoutineStore
  clock: Pick<SystemClock, 'now'>
}

/**
 * Ends a work whose results are proved, and with it the recovery that it may have needed. Answers
 * false when the work has changed since the caller has read it.
 */
export async function completeWork(
  { store, clock }: RecoveryBooks,
  work: WorkRecord,
  evidenceRevision: string,
) {
  const { id, generation, expectedRevisions } = work
  const now = clock.now().toISOString()
  const episode = await store.readSupervision('episode', `${id}:${generation}`)
  const incident = episode && (await touchedIncident(store, episode))
  return store.commitSupervision({
    work: {
      ...work,
      revision: work.revision + 1,
      state: 'complete',
      stage: 'verification',
      settledAt: now,
      retentionPinned: completionRetentionPin(work),
      expectedRevisions: { ...expectedRevisions, completion: evidenceRevision },
    },
    ...(episode && {
      episode: { ...episode, revision: episode.revision + 1, state: 'resolved', completedAt: now },
    }),
    ...(incident && {
      incident: {
        ...incident.record,
        ...withoutWorkDemand(incident.record, id),
        revision: incident.record.revision + 1,
        ...(incident.isOver && { state: 'resolved', settledAt: now }),
      },
    }),
    expectedRevisions: {
      [`work:${id}`]: work.revision,
      ...(episode && { [`episode:${episode.id}`]: episode.revision }),
      ...(incident && { [`incident:${incident.record.id}`]: incident.record.revision }),
    },
  })
}

/** The incident of an episode when it changes with the episode's end: nobody else may need it. */
async function touchedIncident(
  store: RoutineStore,
  { id, workId, workspaceId, dependencyKey }: RecoveryEpisode,
) {
  const record = await store.readSupervision('incident', incidentId(workspaceId, dependencyKey))
  if (!record) return undefined
  const active = await store.activeDependencyEpisodes(workspaceId, dependencyKey)
  const isOver = active.every((other) => other.id === id)
  const isNeeded = record.materialDemand?.evidence.some((demand) => demand.workId === workId)
  return isOver || isNeeded ? { record, isOver } : undefined
}

/** What is left of the needs for a failing dependency, and of the reason to tell the user. */
export function withoutWorkDemand(
  { materialDemand, escalation }: DependencyIncident,
  workId: string,
): Pick<DependencyIncident, 'materialDemand' | 'escalation'> {
  const evidence = materialDemand?.evidence.filter((demand) => demand.workId !== workId) ?? []
  if (materialDemand && evidence.length) {
    return { materialDemand: { ...materialDemand, evidence }, escalation }
  }
  return {
    materialDemand: null,
    escalation: escalation === 'material-service-loss' ? 'none' : escalation,
  }
}
