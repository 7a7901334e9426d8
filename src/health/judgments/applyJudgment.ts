/*
 * Carries one judgment through to its outcome: it rereads the finding, checks that what was judged
 * still holds, and then leaves a reference note, accepts a harmless classification or makes a
 * repair. Both kinds of write go through perform, which hands back a receipt, or the refusal as a
 * value. The receipt decides whether the judgment stands, is withheld, is to be judged again, or
 * joins the failed plans for another try. State travels only in the judgment: each way out returns
 * a copy or the judgment itself, and storing it is left to the caller.
 */
import { ifFound } from '../../shared/errors/ifFound.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import { clearsFinding, isGraveDefect } from '../../shared/node/health/clearsFinding.ts'
import { findingBasis } from '../../shared/node/health/findingIdentity.ts'
import type { WorkspacePolicy } from '../../shared/records/actionPolicy.ts'
import type { HealthAdjudication } from '../../shared/records/healthAdjudication.ts'
import type { HealthFinding, RepairFailureEffect } from '../../shared/records/memoryHealth.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import { applyResolution } from '../repairs/applyResolution.ts'
import type { HealthRepairs, Repair } from '../repairs/HealthRepairs.ts'
import type { MemoryHealthWorkerClient } from '../worker/MemoryHealthWorkerClient.ts'
import { applyOperation } from './applyOperation.ts'

/**
 * The policy is a function, not a value, so that mayApply gets the settings as they are when a
 * judgment is applied.
 */
interface JudgmentNeeds {
  memory: MemoryRepository
  worker: MemoryHealthWorkerClient
  repairs: HealthRepairs
  policy: () => Promise<WorkspacePolicy>
}

interface Options {
  /**
   * Takes the place of autonomous mode in mayApply, and is handed on to the repairs. It does not
   * lift a pause.
   */
  isChosen?: boolean
  signal?: AbortSignal
}

interface Applied {
  /** With what became of it. One that was not applied is unresolved. */
  judgment: HealthAdjudication
  /** What a repair that failed has left behind. */
  effect?: RepairFailureEffect
}

/** How often the AI may look for another repair when one has failed. */
export const mostPlanningCalls = 2

/** Does what the AI says about a finding, if all that it has seen is still so. Never fails for that. */
export async function applyJudgment(
  needs: JudgmentNeeds,
  judgment: HealthAdjudication,
  options: Options,
): Promise<Applied> {
  // A finding that is gone or no longer open ends like one whose basis has changed. This comes
  // first because everything below relies on the finding being the one that was judged.
  const finding = await findOpen(needs, judgment)
  if (!finding || judgment.findingBasis !== findingBasis(finding))
    return withheld(judgment, 'Supporting evidence changed during review.')
  const isUnresolved = judgment.judgment === 'unresolved'
  // While reviewIncomplete is set the judgment is still to be made again, so even an unresolved
  // link gets no note yet.
  const isPlaceable = finding.ruleId === 'memory.link.unresolved' && !judgment.reviewIncomplete
  if (isUnresolved && !isPlaceable) return { judgment: { ...judgment, operations: [] } }
  // This holds for benign judgments too, though they write no file. The outcome is incomplete
  // rather than withheld, so the finding is judged again instead of being settled by a setting.
  if (!(await mayApply(needs, options))) {
    const reason =
      'The recommendation was not applied because candidate mutations require active Autonomous curation.'
    return incomplete(judgment, reason)
  }
  if (isUnresolved) return keepReference(needs, judgment, options)
  // Stands before the test for high confidence, since clear leaves it to clearsFinding whether the
  // judgment is strong enough. Below this line only repairs are left, and they need high
  // confidence.
  if (judgment.judgment === 'benign') return clear(needs, judgment, finding)
  if (judgment.confidence !== 'high')
    return withheld(judgment, 'The evidence did not support a confident resolution.')
  return repair(needs, judgment, options)
}

async function findOpen({ worker }: JudgmentNeeds, { findingFingerprint }: HealthAdjudication) {
  const finding = await ifFound(worker.finding(findingFingerprint))
  return finding?.state === 'open' ? finding : undefined
}

/** The user may have changed the settings while the AI was thinking. */
async function mayApply({ policy }: JudgmentNeeds, { isChosen }: Options) {
  const { globalPaused, memoryMaintenance } = await policy()
  const { paused, mode } = memoryMaintenance
  // Either pause wins over a choice: with isChosen true and paused true the result is false. With
  // no pause, isChosen is enough in a mode other than autonomous.
  return !globalPaused && !paused && (isChosen || mode === 'autonomous')
}

/** A link that the AI cannot place gets a note that tells where it stands. */
async function keepReference(
  needs: JudgmentNeeds,
  judgment: HealthAdjudication,
  options: Options,
): Promise<Applied> {
  // The operations are dropped for every way out, because the note is the only change made here
  // and none of them was carried out.
  const open: HealthAdjudication = { ...judgment, operations: [] }
  const receipt = await perform(needs, judgment, options, (finding, subjects, tools) =>
    applyResolution(tools, finding, subjects, { action: 'preserve-reference' }),
  )
  if (receipt instanceof ProductError) return { judgment: open }
  const { receiptId: repairReceiptId, status, attemptKey } = receipt
  // The note settles the finding, so the judgment turns from unresolved into a repair of high
  // confidence, whatever confidence the AI gave.
  if (status === 'succeeded')
    return {
      judgment: { ...open, judgment: 'repair', confidence: 'high', repairReceiptId },
    }
  if (status === 'failed') return { judgment: open, effect: 'uncertain' }
  // Without an attemptKey the judgment is marked to be made again. With one it simply stays
  // unresolved.
  return { judgment: { ...open, reviewIncomplete: !attemptKey } }
}

async function clear(
  { memory }: JudgmentNeeds,
  judgment: HealthAdjudication,
  finding: HealthFinding,
): Promise<Applied> {
  // Asked before clearsFinding, so that a grave defect gets this reason even when the evidence
  // would be too weak as well.
  if (isGraveDefect(finding)) {
    const reason =
      'A confirmed identity or traversal defect requires a repair, not a harmless classification.'
    return withheld(judgment, reason)
  }
  if (!clearsFinding(judgment, finding)) {
    const reason =
      'This finding needs stronger evidence; harmless classification cannot include file changes.'
    return withheld(judgment, reason)
  }
  // The finding may still be open in the worker while memory has moved on. Path and revision must
  // both match: a finding about revision A is withheld when the snapshot holds the same path at
  // revision B.
  const documents = memory.snapshot()
  const isCurrent = finding.subjects.every(({ path, revision }) =>
    documents.some((document) => document.path === path && document.revision === revision),
  )
  if (!isCurrent) return withheld(judgment, 'Supporting memory changed during review.')
  return { judgment }
}

async function repair(
  needs: JudgmentNeeds,
  judgment: HealthAdjudication,
  options: Options,
): Promise<Applied> {
  const { operations, repairPlan, reviewedTargets, repairRecovery } = judgment
  const [operation] = operations
  // None and two are both refused, so the plan, its receipt and its undo concern a single
  // operation.
  if (!operation || operations.length > 1)
    return withheld(judgment, 'A candidate repair requires one bounded operation.')
  const earlier = repairRecovery?.failedPlans.find(
    ({ identity }) => identity === repairPlan?.identity,
  )
  // A plan that has failed is not run a second time. The receipt and effect of the first failure
  // are passed on, and afterFailure does not list the plan twice.
  if (earlier) {
    const reason = 'The proposed plan repeats a failed effect; a different strategy is required.'
    return afterFailure(judgment, reason, earlier)
  }
  // Only a link uses the last argument. applyOperation refuses the link when the target has
  // another revision, and so also when no reviewed target is given.
  const receipt = await perform(needs, judgment, options, (finding, subjects, tools) =>
    applyOperation(tools, finding, subjects, operation, reviewedTargets?.[0]?.revision),
  )
  if (receipt instanceof ProductError) return withheld(judgment, receipt.message)
  // The order of the tests matters. A receipt that neither succeeded nor failed is sorted by what
  // it carries: no attemptKey means judge again, an empty undoTokens means withheld, and both
  // present means that changes were made and rolled back.
  const { receiptId, status, attemptKey, undoTokens, message } = receipt
  if (status === 'succeeded') return { judgment: { ...judgment, repairReceiptId: receiptId } }
  if (status === 'failed')
    return afterFailure(judgment, message, { receiptId, effect: 'uncertain' })
  // Whatever stopped it says nothing about the plan.
  if (!attemptKey) return incomplete(judgment, message)
  // Refused before anything was changed: the user may still choose to do it.
  if (!undoTokens.length) return withheld(judgment, message)
  return afterFailure(judgment, message, { receiptId, effect: 'verified-rollback' })
}

/** Gives the reason when the repair may not even begin. */
async function perform(
  { repairs }: JudgmentNeeds,
  { findingFingerprint: fingerprint }: HealthAdjudication,
  { isChosen, signal }: Options,
  write: Repair['write'],
) {
  // The await is needed: without it a rejected promise would leave the function before the catch
  // could see it. Only the two codes of a refusal become a value; any other failure goes on to the
  // caller.
  try {
    const assertCurrent = () => signal?.throwIfAborted()
    return await repairs.perform({ fingerprint, isChosen, write, assertCurrent })
  } catch (failure) {
    const isRefusal =
      failure instanceof ProductError && ['conflict', 'policy-blocked'].includes(failure.code)
    if (isRefusal) return failure
    throw failure
  }
}

/** The AI gets to know what has failed, and may look for another repair. */
function afterFailure(
  judgment: HealthAdjudication,
  reason: string,
  { receiptId, effect }: { receiptId: string; effect: RepairFailureEffect },
): Applied {
  const { repairPlan, repairRecovery } = judgment
  // A judgment without recovery counts as zero planning calls and no failed plans. planningCalls
  // is carried along here, not raised.
  const { planningCalls = 0, failedPlans: earlier = [] } = repairRecovery ?? {}
  const isKnown = earlier.some(({ identity }) => identity === repairPlan?.identity)
  // A judgment without a plan adds nothing. Only the last three are kept, so a fourth failure
  // pushes out the oldest.
  const failedPlans =
    repairPlan && !isKnown ? [...earlier, { ...repairPlan, receiptId, effect }] : earlier
  // After a verified rollback, planningCalls 1 gives 1 < 2 and the finding is judged again; 2 ends
  // the search. An uncertain effect ends it at once, since a further repair would build on files
  // in an unknown state.
  return {
    judgment: {
      ...withheld(judgment, reason).judgment,
      recoveryReceiptId: receiptId,
      repairRecovery: { implementation: 1, planningCalls, failedPlans: failedPlans.slice(-3) },
      reviewIncomplete: effect !== 'uncertain' && planningCalls < mostPlanningCalls,
    },
    effect,
  }
}

/** It stays open, and the user can read why. */
function withheld(judgment: HealthAdjudication, reason: string): Applied {
  return unresolved(judgment, `The proposed mutation was withheld: ${reason}`)
}

/** The same, to be judged again. */
function incomplete(judgment: HealthAdjudication, reason: string): Applied {
  // Unlike withheld, the reason gets no prefix, because nothing was found wrong with the proposal
  // itself.
  const { judgment: open } = unresolved(judgment, reason)
  return { judgment: { ...open, reviewIncomplete: true } }
}

/**
 * Empties the operations, so that nobody can later apply what was turned down. The confidence
 * stays as the AI gave it, and the reason follows its rationale.
 */
function unresolved(judgment: HealthAdjudication, reason: string): Applied {
  const rationale = cutText(`${judgment.rationale} ${reason}`, 2000)
  return { judgment: { ...judgment, judgment: 'unresolved', operations: [], rationale } }
}
