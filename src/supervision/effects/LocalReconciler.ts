/*
 * Decides whether the memory changes of an ended run are settled, and settles them if not. Cheap
 * checks on the run and its single root work come first; only then is a lease taken, under which
 * changes are settled in slices of about two seconds. The answer is safe once the result is
 * booked, deferred when a later call may get further, and uncertain when the changes can't be
 * judged. Failures are booked under a key made from the work and its receipts, so the same
 * question is not worked on again before its time.
 */
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError, WorkspaceBusyError } from '../../shared/errors/ProductError.ts'
import {
  describeStorageFailure,
  EvidenceUnavailableError,
  WorkspaceSaveError,
} from '../../shared/errors/storageErrors.ts'
import { recordDigest } from '../../shared/node/supervision/recordDigest.ts'
import type { EffectDisposition } from '../../shared/node/supervision/workEffects.ts'
import { hasEnded, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { changesMemory, type RoutineId } from '../../shared/records/routines.ts'
import { isStillWaiting } from '../../shared/recoveryDelays.ts'
import { isActiveOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import { routineOfStep } from '../../shared/routines/stepReceipts.ts'
import type { EffectReconciler, EffectReconciliation } from '../EffectReconciler.ts'
import { postponeEffects } from '../recovery/postponeEffects.ts'
import type { RecoveryBooks } from '../recovery/RecoveryBooks.ts'
import { settleEffects } from '../recovery/settleEffects.ts'
import { rootWorks } from '../turn/runWorks.ts'
import { EffectLease } from './EffectLease.ts'
import { hasSettledEffects, readEffects } from './readEffects.ts'
import { type SettlingNeeds, settleChanges } from './settleChanges.ts'

interface Needs extends RecoveryBooks, SettlingNeeds {
  /** Whether a routine may change the memory by itself now. */
  isPermitted(routineId: RoutineId): Promise<boolean>
}

/**
 * Bound to one run and routine, so that equal outcomes yield equal evidence revisions.
 */
type Answer = (status: EffectReconciliation['status'], reason: string) => EffectReconciliation

/** After that, others get their turn. */
const mostMsAtOnce = 2000

/** Settles what ended runs have left half done in the memory, before anything is done again. */
export class LocalReconciler implements EffectReconciler {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /**
   * Never rejects: failures outside the leased part are turned into an answer here, those inside
   * it in #reconcileWork.
   */
  async reconcile(run: RoutineOccurrence, routineId: RoutineId): Promise<EffectReconciliation> {
    const answer: Answer = (status, reason) => ({
      status,
      evidenceRevision: recordDigest([run.occurrenceId, routineId, status, reason]),
    })
    try {
      if (isActiveOccurrence(run)) return answer('deferred', 'unfinished')
      const isStopped = run.state === 'cancelled' || run.state === 'skipped'
      // A cancelled or skipped run is not taken back, and neither is a routine that does not
      // change the memory.
      if (!changesMemory(routineId) || isStopped) return answer('uncertain', 'not-replayable')

      const { workspaceId, occurrenceId } = run
      const works = rootWorks(await this.#needs.store.workForOccurrence(workspaceId, occurrenceId))
      // Exactly one root work must belong to the routine. With none or two it would be unclear
      // whose changes to settle.
      const [work, another] = works.filter((root) => root.routineId === routineId)
      if (!work || another) return answer('uncertain', 'missing-admission')
      // Must precede the next check, or an ended work with settled effects would be answered as
      // uncertain.
      if (hasSettledEffects(work)) return answer('safe', 'settled')
      if (work.expectedRevisions.memoryJournal !== '1' || hasEnded(work)) {
        return answer('uncertain', 'unavailable-admission')
      }
      return await this.#reconcileWork(run, work, answer)
    } catch (failure) {
      // Not even the failure could be written down.
      return answer(isUnavailable(failure) ? 'deferred' : 'uncertain', 'unavailable')
    }
  }

  async #reconcileWork(run: RoutineOccurrence, work: WorkRecord, answer: Answer) {
    const { clock, isPermitted } = this.#needs
    const key = reconciliationKey(run, work)
    const isPostponed = isStillWaiting(work.nextEligibleAt, clock.now())
    // The same key within the waiting time repeats the earlier answer without taking a lease. New
    // receipts change the key and so end the wait early.
    if (work.expectedRevisions.failedEffectKey === key && isPostponed) {
      const isUncertain = work.checkpoint.effectFailureKind !== 'unavailable'
      return answer(isUncertain ? 'uncertain' : 'deferred', key)
    }

    if (!(await isPermitted(work.routineId))) return answer('deferred', key)
    // Taking the lease raises the work's revision and replaces its execution token, so everything
    // that should leave the work untouched has to return before this.
    const lease = await EffectLease.take(this.#needs, work)
    if (!lease) return answer('deferred', key)
    try {
      const disposition = await this.#settle(run, lease, key)
      return disposition ? { ...answer('safe', 'settled'), disposition } : answer('deferred', key)
    } catch (failure) {
      // Unavailable storage is tested first and is never reported to diagnostics. Of the rest, a
      // lost lease or a conflict is no fault of the changes and leaves nothing booked against
      // them.
      const kind = isUnavailable(failure) ? 'unavailable' : 'uncertain'
      if (kind === 'uncertain' && isOvertaken(failure)) return answer('deferred', key)
      if (kind === 'uncertain') diagnostics.capture('routine.failed', failure)
      const isRecorded = await postponeEffects(this.#needs, {
        workId: work.id,
        generation: work.generation,
        key,
        kind,
        evidenceRevision: recordDigest([key, kind]),
        effectEpoch: lease.epoch,
      })
      // If the postponement could not be recorded, the verdict is not given either, and a later
      // call tries again.
      return answer(isRecorded && kind === 'uncertain' ? 'uncertain' : 'deferred', key)
    } finally {
      // Otherwise it runs out by itself.
      await lease.release().catch(() => {})
    }
  }

  /** Answers how the changes were settled; nothing while some are not. */
  async #settle(run: RoutineOccurrence, lease: EffectLease, key: string) {
    const { store, health, isPermitted } = this.#needs
    // Measured in real time rather than by the injected clock, since it limits how long others
    // wait.
    const until = performance.now() + mostMsAtOnce
    // Permission is asked again each time, so withdrawing it also stops a slice that has begun.
    const goesOn = async () =>
      performance.now() < until && (await isPermitted(lease.work.routineId))
    // Stopping early returns null, which the caller answers as deferred; progress saved through
    // the lease remains for the next call.
    if (!(await settleChanges(this.#needs, lease, { run, goesOn }))) return null

    // Read again after settling, because the phases decide what is booked below.
    const effects = await readEffects(store, lease.work)
    const idsIn = (phase: string) =>
      effects.flatMap(({ effect }) => (effect.phase === phase ? effect.mutation.mutationId : []))
    const takenBack = idsIn('rolled-back')
    // Told before the effects are booked as settled. If this fails, the work stays unsettled and a
    // later call tells it again, so the same ids may arrive twice.
    if (takenBack.length) await health.repairsTakenBack(takenBack)
    // One superseded change outweighs the rest: nineteen rolled back and one superseded give
    // superseded.
    const disposition: EffectDisposition = idsIn('superseded').length
      ? 'superseded'
      : takenBack.length
        ? 'rolled-back'
        : 'reconciled'
    // Taken from the lease after settling, so the checkpoint holds the rollbacks counted
    // meanwhile. A retry is charged only if there was at least one.
    const { id, generation, checkpoint } = lease.work
    const isSettled = await settleEffects(this.#needs, {
      workId: id,
      generation,
      key,
      disposition,
      evidenceRevision: recordDigest(effects.map(({ effect }) => effect.phase)),
      appliedCount: effects.filter(({ retainUndo }) => retainUndo).length,
      chargeRetry: Number(checkpoint.rollbackReceiptCount ?? 0) > 0,
      effectEpoch: lease.epoch,
    })
    return isSettled ? disposition : null
  }
}

/** Names what is settled: the changes of a work, and what its steps tell of them. */
function reconciliationKey(run: RoutineOccurrence, work: WorkRecord) {
  // Uses the total count of effects, not the unsettled ones, so the key stays the same while
  // slices make progress. Only receipts of this routine's steps matter.
  const { id, generation, routineId, effectSummary } = work
  const receipts = run.stepReceipts.filter(({ stepId }) => routineOfStep(run, stepId) === routineId)
  return recordDigest([id, generation, effectSummary.count, receipts])
}

/** Whether something could not be read or written now, which says nothing of the changes. */
function isUnavailable(failure: unknown) {
  return (
    failure instanceof WorkspaceSaveError ||
    failure instanceof EvidenceUnavailableError ||
    failure instanceof WorkspaceBusyError ||
    (failure instanceof ProductError && failure.code === 'runtime-unavailable') ||
    describeStorageFailure(failure) !== undefined
  )
}

/** Whether another reconciliation, the user or the end of the workspace came in between. */
function isOvertaken(failure: unknown) {
  // EffectLease throws cancelled when its hold on the work is gone.
  return failure instanceof ProductError && ['cancelled', 'conflict'].includes(failure.code)
}
