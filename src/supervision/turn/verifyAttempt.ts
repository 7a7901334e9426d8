/*
 * Compares what a routine run claims with what a verifier can prove, and gives back a copy of the
 * run with the claims that held. Receipts go to the verifier one at a time, together with the work
 * that their step belongs to, and come back with their target ids sorted anew and a stamp of the
 * work and generation that were checked. A completed retry is then measured against the targets it
 * was to make good. One unproven receipt or one target left out makes the whole run partial. The
 * run that is passed in stays as it was.
 */
import { walkCheckpointProofs } from '../../shared/node/supervision/checkpointProofs.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { StepReceipt } from '../../shared/records/routineProgress.ts'
import { changesMemory } from '../../shared/records/routines.ts'
import { routineProblemForFailure } from '../../shared/routines/routineProblem.ts'
import { routineOfStep, substituteReceipt } from '../../shared/routines/stepReceipts.ts'
import { assertSameTurn, workOfStep } from './runWorks.ts'
import type { ClaimVerdict, ClaimVerifier, TurnContext } from './TurnContext.ts'

/** The run with what is left of its claims once they are compared with documents and sources. */
export async function verifyAttempt(context: TurnContext, run: RoutineOccurrence) {
  const { scopes, store, verifier } = context
  scopes.assertCurrent()
  if (!verifier || run.state === 'cancelled' || run.state === 'skipped') return run

  const works = await store.workForOccurrence(run.workspaceId, run.occurrenceId)
  // A substitute receipt has to join the others before the loop, and the run is partial from here
  // on, so coverRetryTargets leaves it alone later.
  const lost = lostRecovery(run, context.clock.now())
  const claimed = lost ? asPartial({ ...run, stepReceipts: [...run.stepReceipts, lost] }) : run
  const stepReceipts: StepReceipt[] = []
  for (const receipt of claimed.stepReceipts) {
    const work = workOfStep(claimed, works, receipt.stepId)
    // Raises out of the whole attempt, so a turn that has been replaced gets none of its receipts
    // back, not even those checked before.
    if (work) assertSameTurn(work, claimed)
    stepReceipts.push(
      work && claimsResults(receipt)
        ? await verifyReceipt(context, verifier, { run: claimed, work, receipt })
        : withUnsettledEffects(receipt, work),
    )
  }
  // Partial comes first: coverRetryTargets looks at completed runs alone, so a run with an
  // unproven receipt isn't measured a second time.
  const verified = { ...claimed, stepReceipts }
  return coverRetryTargets(
    context,
    stepReceipts.some(isUnproven) ? asPartial(verified) : verified,
    works,
  )
}

/** An earlier receipt, verified again, when its step need not be done anew. */
export async function reusableStep(
  context: TurnContext,
  run: RoutineOccurrence,
  receipt: StepReceipt,
) {
  const isDone = receipt.outcome === 'completed' && !receipt.failedTargetIds.length
  if (!context.verifier || !isDone) return null
  // As a partial run the attempt passes by lostRecovery and coverRetryTargets, which both want a
  // completed one; the answer is then about this receipt and not about the rest of the run.
  const attempt = { ...run, state: 'partial' as const, stepReceipts: [receipt] }
  const [verified] = (await verifyAttempt(context, attempt)).stepReceipts
  return verified?.verification?.status === 'verified' ? verified : null
}

async function verifyReceipt(
  { scopes, store, clock }: TurnContext,
  verifier: ClaimVerifier,
  { run, work, receipt }: { run: RoutineOccurrence; work: WorkRecord; receipt: StepReceipt },
): Promise<StepReceipt> {
  const verdict = await verifier.verify({
    work,
    occurrence: run,
    receipts: [receipt],
    // Lets the verifier follow a receipt's priorProof back to earlier receipts, which are read
    // from the store by id.
    priorProofs: ({ priorProof, stepId }) =>
      walkCheckpointProofs(priorProof, work, stepId, (id) => store.readReceiptProof(id)),
  })
  // Asked again because the verifier was waited for; if this raises, the verdict doesn't reach the
  // receipt.
  scopes.assertCurrent()
  const verification = {
    workId: work.id,
    generation: work.generation,
    evidenceRevision: verdict.evidenceRevision,
    checkedAt: clock.now().toISOString(),
    status: verdict.status,
  }
  return { ...applyVerdict(receipt, verdict, work), verification }
}

/**
 * A verified receipt takes over the verifier's target ids, or keeps its own when the verifier
 * names none. A superseded one loses its completed targets and counts as skipped unless some had
 * failed. With the remaining statuses the receipt becomes partial.
 */
function applyVerdict(
  receipt: StepReceipt,
  { status, verifiedTargetIds }: ClaimVerdict,
  { routineId }: WorkRecord,
): StepReceipt {
  const { completedTargetIds, failedTargetIds, counts } = receipt
  if (status === 'verified') {
    return verifiedTargetIds.length
      ? { ...receipt, completedTargetIds: verifiedTargetIds }
      : receipt
  }
  if (status === 'superseded') {
    const overtaken = { ...receipt, completedTargetIds: [] }
    if (failedTargetIds.length) return overtaken
    return { ...overtaken, outcome: 'skipped', problem: null, retryable: false }
  }
  const isUncertain = status === 'uncertain-effects'
  const isProved = (id: string) => verifiedTargetIds.includes(id)
  // With completed a and b, failed c and only a verified, completed becomes a and failed becomes c
  // and b. The set keeps an id from being listed twice.
  const unproved = completedTargetIds.filter((id) => !isProved(id))
  return {
    ...receipt,
    ...unfinished(routineId, isUncertain ? 'operation-failed' : 'review-evidence-invalid'),
    completedTargetIds: completedTargetIds.filter(isProved),
    failedTargetIds: [...new Set([...failedTargetIds, ...unproved])],
    summary: isUncertain
      ? 'Saved changes need reconciliation before any replay.'
      : 'Saved results could not yet be verified. Tavrin will recover the unfinished work.',
    counts: isUncertain ? { ...counts, unverifiedEffects: 1 } : counts,
  }
}

/** What a receipt says whose work isn't done; uncertain changes are settled before anything is tried again. */
function unfinished(
  routineId: WorkRecord['routineId'],
  issueCode: 'operation-failed' | 'review-evidence-invalid',
  problemCode: string = issueCode,
) {
  // The issue code alone decides on a retry, also when another problem code is given: uncertain
  // changes must not be repeated by themselves.
  const retryable = issueCode !== 'operation-failed'
  const problem = routineProblemForFailure(routineId, problemCode, retryable)
  return {
    outcome: 'partial' as const,
    issueCode,
    retryable,
    problem: { ...problem, automaticRetry: retryable },
  }
}

/**
 * One sign of a result is enough, so a receipt that isn't completed is verified too when it names
 * a finished target or a saved action.
 */
function claimsResults(receipt: StepReceipt) {
  return (
    receipt.outcome === 'completed' ||
    receipt.captureReceipt?.outcome === 'succeeded' ||
    receipt.completedTargetIds.length > 0 ||
    receipt.actionReceiptIds.length > 0 ||
    receipt.repairReceiptIds.length > 0
  )
}

/**
 * Marks receipts that claim nothing but whose work has changes to memory still open. The 1 is a
 * mark, not the number of those changes.
 */
function withUnsettledEffects(receipt: StepReceipt, work: WorkRecord | undefined): StepReceipt {
  if (!work || !changesMemory(work.routineId) || !work.effectSummary.unsettled) return receipt
  return { ...receipt, counts: { ...receipt.counts, unverifiedEffects: 1 } }
}

function isUnproven({ verification }: StepReceipt) {
  return verification?.status === 'needs-recovery' || verification?.status === 'uncertain-effects'
}

/** The receipt that a retry owes when it ended without a word of what it was to make good. */
function lostRecovery(run: RoutineOccurrence, now: Date) {
  const { state, retry, stepReceipts, startedAt, scheduledFor, completedAt } = run
  if (state !== 'completed' || !retry) return undefined
  // A memory check must have a receipt for the very step that is retried; for other routines one
  // receipt of whatever step will do.
  const isTold = checksMemory(run)
    ? stepReceipts.some(({ stepId }) => stepId === retry.stepId)
    : stepReceipts.length > 0
  if (isTold) return undefined
  const routineId = routineOfStep(run, retry.stepId)
  // The first code keeps the failure retryable, the second picks the problem that the user is told
  // of.
  const failure = unfinished(routineId, 'review-evidence-invalid', 'incomplete-coverage')
  return substituteReceipt({
    ...failure,
    stepId: retry.stepId,
    title: 'Unfinished recovery',
    summary: failure.problem.summary,
    startedAt: startedAt ?? scheduledFor,
    completedAt: completedAt ?? now.toISOString(),
    failedTargetIds: retry.targetIds,
  })
}

/** Whether a run is a retry of the check of the memory's health. */
function checksMemory({ routineIds, retry }: RoutineOccurrence) {
  return (
    routineIds.every((id) => id.startsWith('memory-')) &&
    (retry?.stepId === 'maintenance-checkpoint' || retry?.stepId === 'memory-tidy-daily')
  )
}

/** A retry of the memory's health is complete once each finding was taken up, in whichever turn. */
async function coverRetryTargets(
  { store }: TurnContext,
  run: RoutineOccurrence,
  works: WorkRecord[],
): Promise<RoutineOccurrence> {
  const { state, retry, stepReceipts } = run
  const receipt = stepReceipts.find(({ stepId }) => stepId === retry?.stepId)
  if (state !== 'completed' || !retry || !receipt || !checksMemory(run)) return run

  // Failed targets count as covered: they were taken up, and the receipt already reports them.
  const covered = new Set([...receipt.completedTargetIds, ...receipt.failedTargetIds])
  const { verification, priorProof, stepId } = receipt
  const work = works.find(({ id }) => id === verification?.workId)
  // Earlier turns count only if this receipt was verified, since its priorProof is what leads to
  // them.
  if (work && verification?.status === 'verified') {
    const read = (id: string) => store.readReceiptProof(id)
    for await (const earlier of walkCheckpointProofs(priorProof, work, stepId, read)) {
      for (const id of earlier.completedTargetIds) covered.add(id)
    }
  }
  // With targets a, b and c, a completed and b failed, c is missing unless an earlier turn
  // completed it; it then joins b among the failed.
  const missing = retry.targetIds.filter((id) => !covered.has(id))
  if (!missing.length) return run
  const uncovered: StepReceipt = {
    ...receipt,
    ...unfinished(routineOfStep(run, stepId), 'review-evidence-invalid', 'incomplete-coverage'),
    failedTargetIds: [...receipt.failedTargetIds, ...missing],
    ...(verification && { verification: { ...verification, status: 'needs-recovery' } }),
  }
  // Compares by identity, so just the receipt found above is replaced and the order stays.
  return asPartial({
    ...run,
    stepReceipts: stepReceipts.map((other) => (other === receipt ? uncovered : other)),
  })
}

function asPartial(run: RoutineOccurrence): RoutineOccurrence {
  return {
    ...run,
    state: 'partial',
    attention: 'partial',
    message: 'Saved results are kept; unfinished work remains in recovery.',
  }
}
