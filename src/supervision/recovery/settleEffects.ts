import type { DependencyIncident } from '../../shared/node/supervision/dependencyIncident.ts'
import type { EffectDisposition } from '../../shared/node/supervision/workEffects.ts'
import { hasEnded, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { untilCommitted } from '../untilCommitted.ts'
import { newEpisode } from './newEpisode.ts'
import {
  episodeOf,
  incidentOf,
  isSettled,
  type RecoveryBooks,
  withEscalation,
} from './RecoveryBooks.ts'

/** How the changes that a work has made to the memory were settled. */
export interface EffectSettlement {
  workId: string
  generation: number
  /** Names what was compared, so that the same settlement is recorded once. */
  key: string
  evidenceRevision: string
  disposition: EffectDisposition
  /** So many changes the user can still undo. */
  appliedCount?: number
  /** Something was taken back, so that another try is needed, which counts. */
  chargeRetry?: boolean
  /** The lease under which it was done. */
  effectEpoch?: number
}

/**
 * Releases a work whose changes are settled, so that it can be tried again. Answers false when it is
 * no longer the same work, or belongs to another lease.
 */
export async function settleEffects(books: RecoveryBooks, settlement: EffectSettlement) {
  const { key, chargeRetry = false, disposition } = settlement
  const { store, clock } = books
  const outcome = await untilCommitted(async () => {
    const now = clock.now()
    const work = await store.readSupervision('work', settlement.workId)
    if (!work || !isOwned(work, settlement)) return 'refused'
    if (work.expectedRevisions.effectsReconciled === key && work.state !== 'reconcile') {
      return 'settled'
    }

    const stored = await episodeOf(books, work)
    const opened = stored ?? (chargeRetry ? newEpisode(work, now) : null)
    const isKept = disposition === 'reconciled' && !chargeRetry
    const episode = opened && {
      ...opened,
      revision: stored ? stored.revision + 1 : 0,
      localAttempts: opened.localAttempts + Number(chargeRetry),
      state: 'recovering' as const,
      strategy: isKept ? ('resume' as const) : ('refresh-evidence' as const),
      nextEligibleAt: now.toISOString(),
    }
    const incident = stored && (await releasedIncident(books, work))
    const isSaved = await store.commitSupervision({
      work: settledWork(work, settlement, now),
      ...(episode && { episode }),
      ...(incident && {
        incident: {
          ...incident,
          ...withEscalation('none'),
          revision: incident.revision + 1,
          state: 'recovering',
          probeLeaseUntil: null,
        },
      }),
      // The changes themselves were settled page by page before.
      ...(work.effectSummary.count > 0 && {
        effectChange: { action: 'settle', ids: [], phase: disposition, retainedIds: [] },
      }),
      expectedRevisions: {
        [`work:${work.id}`]: work.revision,
        ...(episode && { [`episode:${episode.id}`]: stored?.revision ?? null }),
        ...(incident && { [`incident:${incident.id}`]: incident.revision }),
      },
    })
    return isSaved && 'settled'
  })
  return outcome === 'settled'
}

/** Whether a work is still in the hands of whoever compares its changes. */
export function isOwned(
  work: WorkRecord,
  { generation, effectEpoch }: Pick<EffectSettlement, 'generation' | 'effectEpoch'>,
) {
  const isSameLease =
    effectEpoch === undefined || (work.checkpoint.effectEpoch ?? 0) === effectEpoch
  return work.generation === generation && !hasEnded(work) && isSameLease
}

function settledWork(work: WorkRecord, settlement: EffectSettlement, now: Date): WorkRecord {
  const { key, evidenceRevision, generation, appliedCount } = settlement
  const { checkpoint, expectedRevisions, effectSummary, stage } = work
  return {
    ...work,
    revision: work.revision + 1,
    state: 'waiting',
    // What has changed nothing may not even have had its AI account yet, and still gets one.
    stage: effectSummary.count ? 'analysis' : stage,
    nextEligibleAt: now.toISOString(),
    expectedRevisions: {
      ...expectedRevisions,
      effectsReconciled: key,
      effectEvidence: evidenceRevision,
      effectsGeneration: String(generation),
    },
    checkpoint: {
      ...checkpoint,
      ...(appliedCount !== undefined && { verifiedEffectCount: appliedCount }),
    },
  }
}

/** The incident that the unsettled changes have opened, unless another work still holds it. */
async function releasedIncident(
  books: RecoveryBooks,
  work: WorkRecord,
): Promise<DependencyIncident | null> {
  const episode = await episodeOf(books, work)
  const incident = episode && (await incidentOf(books, episode))
  if (!incident || isSettled(incident) || episode.state !== 'reconcile') return null
  const { workspaceId, dependencyKey } = episode
  const active = await books.store.activeDependencyEpisodes(workspaceId, dependencyKey)
  const isHeld = active.some(({ id, state }) => id !== episode.id && state === 'reconcile')
  return isHeld ? null : incident
}
