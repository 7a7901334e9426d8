/*
 * Decides whether the receipt of a memory review is borne out by the memory, the stored proofs and
 * the decisions. The receipt's own counts are compared first, then its changes and decisions, then
 * the proofs, and the first check that fails ends the run with an empty target list. What passes
 * is a map from each judged target to the documents it rests on, which are then compared with the
 * memory as it is now. A target whose documents have moved on is left out without failing the
 * review, unless that leaves none of them.
 */
import { ifFound } from '../../shared/errors/ifFound.ts'
import { isReviewable } from '../../shared/health/isReviewable.ts'
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import {
  type ReviewSubject,
  verifyReviewProof,
} from '../../shared/node/supervision/reviewProofs.ts'
import type { StepReceipt } from '../../shared/records/routineProgress.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { ReceiptCheck, ReceiptClaim } from './CompletionVerifier.ts'
import { verifyChanges } from './verifyChanges.ts'

export interface ReviewSources {
  memory: Pick<MemoryRepository, 'verifyMutation' | 'list' | 'read'>
  reviews: Pick<RoutineStore, 'readReviewProof'>
  decisions: { get(decisionId: string): Promise<{ decisionId: string }> }
}

/** Whether a memory review has judged all that it tells of, and has left its changes and decisions. */
export async function verifyReview(
  sources: ReviewSources,
  { work, receipt }: ReceiptClaim,
): Promise<ReceiptCheck> {
  const { memory, decisions } = sources
  const { counts, completedTargetIds, actionReceiptIds } = receipt
  const { mutations = [], decisionIds = [] } = receipt
  const failed = (status: ReceiptCheck['status'], evidence: string): ReceiptCheck => ({
    status,
    evidence,
    targets: [],
  })
  // A review that counts zero targets passes only while the memory lists nothing reviewable;
  // otherwise it has skipped what was there to judge.
  if (!hasAllTargets(receipt) || (!counts.targets && (await hasRecords(memory)))) {
    return failed('needs-recovery', receipt.stepId)
  }

  const changed = new Set(mutations.map(({ mutationId }) => mutationId))
  const isTold =
    mutations.length === (counts.mutations ?? 0) && actionReceiptIds.every((id) => changed.has(id))
  if (!isTold) return failed('uncertain-effects', 'missing-action-receipt')
  const changes = await verifyChanges(memory, mutations)
  if (changes !== 'verified') return failed(changes, 'memory-postcondition')
  if (decisionIds.length !== (counts.decisions ?? 0)) {
    return failed('uncertain-effects', 'missing-decision-receipt')
  }
  // The answer is not used. A lookup that rejects makes the whole verification reject, instead of
  // ending in a status.
  for (const id of decisionIds) await decisions.get(id)

  const judged = await judgedTargets(sources, { work, receipt })
  if (completedTargetIds.some((id) => !judged.has(id))) {
    return failed('needs-recovery', receipt.stepId)
  }
  const isCurrent = currentSubjects(memory, receipt)
  const targets: string[] = []
  for (const [id, subjects] of judged) {
    if ((await Promise.all(subjects.map(isCurrent))).every(Boolean)) targets.push(id)
  }
  // What was judged of documents that have changed since is judged again with the next review.
  const isLeft = targets.length > 0 || judged.size === 0
  return {
    status: isLeft ? 'verified' : 'superseded',
    evidence: [targets, [...changed], decisionIds],
    targets,
  }
}

/**
 * The revisions must number the counted targets whatever the outcome. With 3 targets and 3
 * revisions, an outcome other than 'completed' may name 2 finished ids, while 'completed' needs
 * all 3. A repeated id fails either way, because the set is then smaller than the list.
 */
function hasAllTargets(receipt: StepReceipt) {
  const { counts, outputRevisions = {}, completedTargetIds, outcome, priorProof } = receipt
  const { size } = new Set(completedTargetIds)
  return (
    !priorProof &&
    Object.keys(outputRevisions).length === counts.targets &&
    size === completedTargetIds.length &&
    (outcome !== 'completed' || size === counts.targets)
  )
}

async function hasRecords(memory: ReviewSources['memory']) {
  return (await memory.list()).some(isReviewable)
}

/** The completed targets that were judged as the receipt says, each with the documents it rests on. */
async function judgedTargets(
  { reviews }: ReviewSources,
  { work, receipt }: Pick<ReceiptClaim, 'work' | 'receipt'>,
) {
  const { reviewProofIds = [], completedTargetIds, outputRevisions = {} } = receipt
  const judged = new Map<string, ReviewSubject[]>()
  for (const proofId of reviewProofIds) {
    const proof = verifyReviewProof(await reviews.readReviewProof(proofId), proofId, work)
    for (const { targetDocumentId: id, targetRevision } of proof.batch.judgments) {
      const subjects = proof.subjects[id] ?? []
      const isOfTarget = subjects.some(
        ({ documentId, revision }) => documentId === id && revision === targetRevision,
      )
      const isClaimed = completedTargetIds.includes(id) && outputRevisions[id] === targetRevision
      // The proof must hold the target at the judged revision, and the receipt must claim that
      // same revision. A later proof of the same target replaces the documents of an earlier one.
      if (isOfTarget && isClaimed) judged.set(id, subjects)
    }
  }
  return judged
}

/** Answers whether a document still is as it was judged, or as the review itself has changed it. */
function currentSubjects(memory: ReviewSources['memory'], { mutations = [] }: StepReceipt) {
  return async ({ documentId, path, revision }: ReviewSubject) => {
    const isChangedHere = mutations.some(
      (mutation) => mutation.documentId === documentId && mutation.beforeRevision === revision,
    )
    // Without this the review's own write would count against it, since that write has moved the
    // document off the judged revision.
    if (isChangedHere) return true
    const document = await ifFound(memory.read(documentId))
    return document?.path === path && document.revision === revision
  }
}
