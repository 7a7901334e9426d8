import { ProductError } from '../../shared/errors/ProductError.ts'
import {
  captureBatchVerified,
  capturePublicationVerified,
} from '../../shared/node/supervision/captureProofs.ts'
import { capturePublicationSchema } from '../../shared/node/supervision/capturePublication.ts'
import { assertRecoveryScope, isRecoverable } from '../../shared/node/supervision/recoveryScope.ts'
import {
  canReuseStageSnapshot,
  matchesSourceAccessRecovery,
} from '../../shared/node/supervision/stageReuse.ts'
import {
  isStageOriginWork,
  type StageOrigin,
  sameAccountWorkIdentity,
  stageOriginSchema,
} from '../../shared/node/supervision/workIdentity.ts'
import { hasEnded, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { changesMemory } from '../../shared/records/routines.ts'
import { operatingIdentityOf } from '../metrics/operatingIdentity.ts'
import { lendsReviews } from '../proofs/reviewOperations.ts'
import type { LatestCounts } from './latestCounts.ts'
import type { SnapshotRecords } from './SnapshotRecords.ts'

/**
 * The works of a snapshot as they go on after the restore. All that can still go on get the new
 * generation of the workspace, so that no turn from before can write for them.
 */
export function renewWorks(snapshot: SnapshotRecords, live: LatestCounts, generation: number) {
  const renewed = new Map<string, WorkRecord>()
  for (const work of snapshot.works.values()) {
    const latest = live.of('work', work.id)
    const next = hasEnded(work) ? Math.max(work.generation, latest.generation) + 1 : generation
    const state = resumesWithoutReconcile(work) ? 'pending' : 'reconcile'
    const operatingIdentity = { identity: operatingIdentityOf(work), generation: next }
    renewed.set(work.id, {
      ...work,
      generation: next,
      revision: Math.max(work.revision, latest.revision) + 1,
      state: hasEnded(work) ? work.state : state,
      checkpoint: { ...work.checkpoint, operatingIdentity },
    })
  }
  for (const work of snapshot.works.values()) {
    const next = renewed.get(work.id)!
    renewOrigins(snapshot, renewed, work, next)
    const recoveryGenerations = renewedRecoveries(snapshot, renewed, work)
    if (recoveryGenerations) Object.assign(next.checkpoint, { recoveryGenerations })
  }
  return renewed
}

/** Whether a work may go on without comparing its effects with the documents first. */
export function resumesWithoutReconcile(work: WorkRecord) {
  if (work.effect === 'read-only') return true
  return (
    work.effect === 'reversible-local' &&
    changesMemory(work.routineId) &&
    work.state !== 'reconcile' &&
    work.expectedRevisions.memoryJournal === '1' &&
    work.effectSummary.count === 0 &&
    (work.stage === 'acquisition' || work.stage === 'analysis') &&
    !work.checkpoint.publication
  )
}

/** The saved values that a work was to go on from are still there, under a new generation. */
function renewOrigins(
  snapshot: SnapshotRecords,
  renewed: Map<string, WorkRecord>,
  work: WorkRecord,
  { checkpoint }: WorkRecord,
) {
  for (const name of ['stageOrigin', 'reviewOrigin'] as const) {
    if (checkpoint[name] === undefined) continue
    const source = snapshot.run(work.checkpoint.sourceOccurrenceId)
    const origin = stageOriginSchema.safeParse(checkpoint[name]).data
    const lender = origin && snapshot.works.get(origin.workId)
    const isKept =
      lender &&
      source &&
      isRecoverable(source) &&
      snapshot.isLinked(source, work.id) &&
      snapshot.isLinked(source, lender.id) &&
      (name === 'stageOrigin'
        ? canReuseStageSnapshot(work, source, lender, origin, 'acquisition') ||
          lendsCapture(work, source, lender, origin)
        : lendsReviews({ work }, { work: lender, source, origin }))
    if (isKept) {
      checkpoint[name] = { ...origin, generation: renewed.get(lender.id)!.generation }
    } else delete checkpoint[name]
  }
}

/** Whether a work has published a capture that another one goes on from, whatever it does now. */
function lendsCapture(
  work: WorkRecord,
  source: RoutineOccurrence,
  lender: WorkRecord,
  origin: StageOrigin,
) {
  const publication = capturePublicationSchema.safeParse(lender.checkpoint.publication).data
  return (
    isStageOriginWork(source, lender, origin) &&
    !hasEnded(work) &&
    !hasEnded(lender) &&
    (sameAccountWorkIdentity(work, lender) || matchesSourceAccessRecovery(lender, work, source)) &&
    publication !== undefined &&
    (capturePublicationVerified(lender, source) ||
      captureBatchVerified(lender, source, publication))
  )
}

/** The new generations of the works that a supervised retry was admitted for. */
function renewedRecoveries(
  snapshot: SnapshotRecords,
  renewed: Map<string, WorkRecord>,
  work: WorkRecord,
) {
  // Most works have ended, and to read the runs of all takes seconds.
  if (hasEnded(work) || work.checkpoint.recoveryTarget !== undefined) return undefined
  const run = snapshot.run(work.checkpoint.occurrenceId)
  const workIds = run?.retry?.supervision?.workIds
  const isAdmitted =
    run !== undefined &&
    workIds !== undefined &&
    isRecoverable(run) &&
    run.routineIds.includes(work.routineId) &&
    (run.generation ?? 0) === work.generation &&
    snapshot.isLinked(run, work.id)
  if (!isAdmitted) return undefined
  const recovered = workIds.flatMap((id) => {
    const one = snapshot.works.get(id)
    return one && snapshot.isLinked(run, id) ? [one] : []
  })
  try {
    assertRecoveryScope(work, run, recovered)
  } catch (failure) {
    // It had stopped before the snapshot, and stays so.
    if (failure instanceof ProductError && failure.code === 'cancelled') return undefined
    throw failure
  }
  return Object.fromEntries(workIds.map((id) => [id, renewed.get(id)!.generation]))
}
