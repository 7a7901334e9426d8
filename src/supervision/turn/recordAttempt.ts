/*
 * Writes the outcome of a turn into the root works of its run, then completes those whose receipts
 * prove them done. Each work is read again and its next state derived from the run and its
 * receipts, and it is committed against the revision that was read. Completion is a second step
 * that uses the record just saved. The execution scope must be current throughout, and a run may
 * be recorded twice without a second write.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import { recordDigest } from '../../shared/node/supervision/recordDigest.ts'
import { canGoOn, hasNoEffects, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { StepReceipt } from '../../shared/records/routineProgress.ts'
import { routineOfStep } from '../../shared/routines/stepReceipts.ts'
import { completeWork } from '../recovery/endWork.ts'
import { untilCommitted } from '../untilCommitted.ts'
import { assertSameTurn, rootWorks } from './runWorks.ts'
import type { TurnContext } from './TurnContext.ts'

/** Takes what a turn has left over into the works of its run, and ends those that are done. */
export async function recordAttempt(context: TurnContext, run: RoutineOccurrence) {
  const { scopes, store } = context
  scopes.assertCurrent()
  const { workspaceId, occurrenceId } = run
  const works = rootWorks(await store.workForOccurrence(workspaceId, occurrenceId))
  for (const work of works) {
    // A root whose checkpoint names another run is left alone.
    if (work.checkpoint.occurrenceId === occurrenceId) await recordWork(context, run, work)
  }
}

async function recordWork(context: TurnContext, run: RoutineOccurrence, admitted: WorkRecord) {
  const { scopes, store, clock } = context
  const recorded = await untilCommitted(async () => {
    scopes.assertCurrent()
    const work = await store.readSupervision('work', admitted.id)
    if (!work) return null
    assertSameTurn(work, run)
    const isStopped = run.state === 'cancelled' || run.state === 'skipped'
    // A stopped run may also close a work that is waiting for reconciliation, which would
    // otherwise not be touched here.
    const isOpen = canGoOn(work) || (work.state === 'reconcile' && isStopped)
    // Null means that there is nothing to record, and the work is passed over quietly. That
    // includes a work that has moved to another generation since it was listed.
    if (!isOpen || work.generation !== admitted.generation) return null
    const next = settleWork(work, run, clock.now())
    if (isSameRecord(work, next)) return work
    const expectedRevisions = { [`work:${work.id}`]: work.revision }
    // A refused commit yields false, unlike the null above, and becomes a conflict below.
    return (await store.commitSupervision({ work: next, expectedRevisions })) && next
  })
  if (recorded === false) {
    throw new ProductError('conflict', 'Routine checkpoint changed before settlement.')
  }
  if (recorded) await completeVerified(context, run, recorded)
}

/** A work as the turn leaves it: waiting for the next one, for recovery, or ended. */
function settleWork(work: WorkRecord, run: RoutineOccurrence, now: Date): WorkRecord {
  const { generation, checkpoint, expectedRevisions, stage, retentionPinned } = work
  const { all } = receiptsOf(work, run)
  // Any repair or action receipt pins the work's retention, and a pin set earlier is never taken
  // back here.
  const hasActed = all.some(
    ({ repairReceiptIds, actionReceiptIds }) => repairReceiptIds.length || actionReceiptIds.length,
  )
  const state = nextState(work, run)
  // Ending a work this way raises its generation, say from 3 to 4. Receipts verified for
  // generation 3 then no longer match, so the completion step can't take it for done.
  const isSettled = state === 'cancelled' || state === 'superseded'
  return {
    ...work,
    revision: work.revision + 1,
    generation: isSettled ? generation + 1 : generation,
    state,
    stage: run.state === 'completed' || run.state === 'partial' ? 'verification' : stage,
    settledAt: isSettled ? now.toISOString() : null,
    nextEligibleAt: now.toISOString(),
    retentionPinned: retentionPinned || hasActed,
    checkpoint: {
      ...checkpoint,
      lastAttemptId: run.occurrenceId,
      lastAttemptState: run.state,
    },
    expectedRevisions: {
      ...expectedRevisions,
      ...(hasActed && { permanentRetention: '1' }),
      attempt: recordDigest(run.stepReceipts),
    },
  }
}

/**
 * The order decides: cancellation wins over everything, and being skipped, needless or superseded
 * wins over open reconciliation. Only then does a queued run give pending, and any other state,
 * such as failed or partial, waiting.
 */
function nextState(work: WorkRecord, run: RoutineOccurrence): WorkRecord['state'] {
  if (run.state === 'cancelled') return 'cancelled'
  const isNeedless = isEmptyCompletion(run) && hasNoEffects(work)
  if (run.state === 'skipped' || isNeedless || isSuperseded(work, run)) return 'superseded'
  const isUncertain = run.stepReceipts.some(
    ({ verification }) =>
      verification?.workId === work.id && verification.status === 'uncertain-effects',
  )
  // A work already in reconciliation stays there; one with uncertain effects enters it unless they
  // have been reconciled for its present generation.
  if (work.state === 'reconcile' || (isUncertain && !hasReconciledEffects(work))) return 'reconcile'
  return run.state === 'queued' ? 'pending' : 'waiting'
}

/** Whether newer results have taken the place of all that the work has done. */
function isSuperseded(work: WorkRecord, run: RoutineOccurrence) {
  const { own, all } = receiptsOf(work, run)
  return (
    own.every((receipt) => isVerifiedFor(work, receipt)) &&
    all.some(({ verification }) => verification?.status === 'superseded') &&
    all.every(
      ({ failedTargetIds, verification }) =>
        !failedTargetIds.length &&
        (verification?.status === 'verified' || verification?.status === 'superseded'),
    )
  )
}

/** Whether a run has ended without anything to do. */
export function isEmptyCompletion({
  state,
  targetIds,
  stepReceipts,
  continuation,
}: RoutineOccurrence) {
  return state === 'completed' && !targetIds.length && !stepReceipts.length && !continuation
}

/**
 * The generation is stored as text, so generation 3 needs '3' here; a reconciliation from
 * generation 2 doesn't count.
 */
function hasReconciledEffects({ effectSummary, expectedRevisions, generation }: WorkRecord) {
  return (
    effectSummary.unsettled === 0 &&
    expectedRevisions.effectsGeneration === String(generation) &&
    !!expectedRevisions.effectsReconciled
  )
}

async function completeVerified(context: TurnContext, run: RoutineOccurrence, work: WorkRecord) {
  const { own, shared } = receiptsOf(work, run)
  // Own receipts must be verified for this very work and generation. Shared ones need only be
  // verified, since they may name another memory work of the run. Without any own receipt nothing
  // is proved, and the work stays open.
  const isDone =
    run.state !== 'queued' &&
    canGoOn(work) &&
    own.length > 0 &&
    shared.every(({ verification }) => verification?.status === 'verified') &&
    own.every(
      (receipt) =>
        (receipt.outcome === 'completed' || receipt.captureReceipt?.outcome === 'succeeded') &&
        !receipt.failedTargetIds.length &&
        receipt.verification?.status === 'verified' &&
        isVerifiedFor(work, receipt),
    )
  const evidence = recordDigest(own.map(({ verification }) => verification))
  // A work that has changed meanwhile stays open; the next look at ended runs takes it up again.
  if (isDone) await completeWork(context, work, evidence)
}

/** The receipts of a work, and those that all memory routines of a run have together. */
function receiptsOf({ routineId }: WorkRecord, run: RoutineOccurrence) {
  const own = run.stepReceipts.filter(({ stepId }) => routineOfStep(run, stepId) === routineId)
  const shared = routineId.startsWith('memory-')
    ? run.stepReceipts.filter(
        ({ stepId }) => stepId === 'maintenance-checkpoint' || stepId === 'trash-retention',
      )
    : []
  // A shared step can also be the work's own, and the set keeps such a receipt from appearing
  // twice.
  return { own, shared, all: [...new Set([...own, ...shared])] }
}

/**
 * Only the work and generation are compared, so callers must test the verification's status
 * themselves.
 */
function isVerifiedFor({ id, generation }: WorkRecord, { verification }: StepReceipt) {
  return verification?.workId === id && verification.generation === generation
}

function isSameRecord(work: WorkRecord, next: WorkRecord) {
  // Revision and eligibility time differ on each attempt, so they are levelled before comparing.
  // Otherwise recording the same run again would always write.
  const { revision, nextEligibleAt } = work
  return isSameJson(work, { ...next, revision, nextEligibleAt })
}
