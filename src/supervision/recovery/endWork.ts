import type { DependencyIncident } from '../../shared/node/supervision/dependencyIncident.ts'
import type { RecoveryEpisode } from '../../shared/node/supervision/recoveryEpisode.ts'
import {
  completionRetentionPin,
  type WorkRecord,
} from '../../shared/node/supervision/workRecord.ts'
import { episodeOf, incidentOf, type RecoveryBooks, withEscalation } from './RecoveryBooks.ts'

/**
 * Ends a work whose results are proved, and with it the recovery that it may have needed. Answers
 * false when the work has changed since the caller has read it.
 */
export function completeWork(books: RecoveryBooks, work: WorkRecord, evidenceRevision: string) {
  const { expectedRevisions } = work
  const completed: Partial<WorkRecord> = {
    state: 'complete',
    stage: 'verification',
    retentionPinned: completionRetentionPin(work),
    expectedRevisions: { ...expectedRevisions, completion: evidenceRevision },
  }
  return endWork(books, work, completed, { episode: 'resolved', incident: 'resolved' })
}

/**
 * Ends a work that nobody needs any more: the user has taken away what it was for, or later work has
 * made up for it. Answers false as `completeWork` does.
 */
export function giveWorkUp(
  books: RecoveryBooks,
  work: WorkRecord,
  state: 'cancelled' | 'superseded',
) {
  // Whoever still works on it can't write any more.
  const stopped = { state, generation: work.generation + 1 }
  return endWork(books, work, stopped, { episode: 'cancelled', incident: 'obsolete' })
}

async function endWork(
  books: RecoveryBooks,
  work: WorkRecord,
  ended: Partial<WorkRecord>,
  states: { episode: RecoveryEpisode['state']; incident: DependencyIncident['state'] },
) {
  const { store, clock } = books
  const now = clock.now().toISOString()
  const episode = await episodeOf(books, work)
  const incident = episode && (await touchedIncident(books, episode))
  return store.commitSupervision({
    work: { ...work, revision: work.revision + 1, settledAt: now, ...ended },
    ...(episode && {
      episode: {
        ...episode,
        revision: episode.revision + 1,
        state: states.episode,
        completedAt: now,
      },
    }),
    ...(incident && {
      incident: {
        ...incident.record,
        ...withoutWorkDemand(incident.record, work.id),
        revision: incident.record.revision + 1,
        ...(incident.isOver && { state: states.incident, settledAt: now, probeLeaseUntil: null }),
      },
    }),
    expectedRevisions: {
      [`work:${work.id}`]: work.revision,
      ...(episode && { [`episode:${episode.id}`]: episode.revision }),
      ...(incident && { [`incident:${incident.record.id}`]: incident.record.revision }),
    },
  })
}

/** The incident of an episode when it changes with the episode's end: nobody else may need it. */
async function touchedIncident(books: RecoveryBooks, episode: RecoveryEpisode) {
  const { id, workId, workspaceId, dependencyKey } = episode
  const record = await incidentOf(books, episode)
  if (!record) return undefined
  const active = await books.store.activeDependencyEpisodes(workspaceId, dependencyKey)
  const isOver = active.every((other) => other.id === id)
  const isNeeded = record.materialDemand?.evidence.some((demand) => demand.workId === workId)
  return isOver || isNeeded ? { record, isOver } : undefined
}

/** What is left of the needs for a failing dependency, and of the reason to tell the user. */
function withoutWorkDemand(
  { materialDemand, escalation }: DependencyIncident,
  workId: string,
): Partial<DependencyIncident> {
  const evidence = materialDemand?.evidence.filter((demand) => demand.workId !== workId) ?? []
  if (materialDemand && evidence.length) return { materialDemand: { ...materialDemand, evidence } }
  return {
    materialDemand: null,
    ...(escalation === 'material-service-loss' && withEscalation('none')),
  }
}
