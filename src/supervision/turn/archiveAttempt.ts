import { chunksOf } from '../../shared/chunksOf.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { readExpectationsOf } from '../../shared/health/readExpectationsOf.ts'
import { isCleanReceipt } from '../../shared/node/supervision/checkpointProofs.ts'
import { recordDigest } from '../../shared/node/supervision/recordDigest.ts'
import type { ReviewSubject } from '../../shared/node/supervision/reviewProofs.ts'
import type { MemoryReviewBatch, MemoryReviewJudgment } from '../../shared/records/memoryReviews.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { CheckpointProofReference, StepReceipt } from '../../shared/records/routineProgress.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import { settledTargets } from '../../shared/routines/stepReceipts.ts'
import { RoutineTurnJournal } from './RoutineTurnJournal.ts'
import { assertSameTurn, workOfStep } from './runWorks.ts'
import type { TurnContext } from './TurnContext.ts'

/**
 * Saves what a step has done in the turns before, so that its next receipt can name it as proved.
 * Answers the latest proof, which is the receipt's own when there is nothing new.
 */
export async function archiveCheckpoint(
  { scopes, store }: TurnContext,
  run: RoutineOccurrence,
  receipt: StepReceipt,
): Promise<CheckpointProofReference | undefined> {
  scopes.assertCurrent()
  const proved = succeededPart(receipt)
  const { repairReceiptIds, actionReceiptIds, completedTargetIds, priorProof } = proved
  if (!repairReceiptIds.length && !actionReceiptIds.length && !completedTargetIds.length) {
    return priorProof
  }
  const works = await store.workForOccurrence(run.workspaceId, run.occurrenceId)
  const work = workOfStep(run, works, receipt.stepId)
  if (!work) throw new ProductError('cancelled', 'Checkpoint work admission is unavailable.')
  assertSameTurn(work, run)
  if (scopes.present && scopes.present.token !== work.checkpoint.executionToken) {
    throw new ProductError('cancelled', 'Checkpoint execution admission has stopped.')
  }
  const { id, workspaceId, generation, revision } = work
  return store.saveReceiptProof({ workId: id, workspaceId, generation, receipt: proved }, revision)
}

/**
 * A receipt without what failed: that is told by the run's receipts, and one failed repair must not
 * leave the others unproved. Uncertain changes stay in it, so that the store refuses it.
 */
function succeededPart(receipt: StepReceipt): StepReceipt {
  const isUncertain =
    (receipt.counts.unverifiedEffects ?? 0) > 0 ||
    receipt.verification?.status === 'uncertain-effects'
  if (isCleanReceipt(receipt) || receipt.outcome !== 'partial' || isUncertain) return receipt
  const { targetProblems: _, ...rest } = receipt
  return {
    ...rest,
    outcome: 'completed',
    completedTargetIds: settledTargets(receipt),
    failedTargetIds: [],
    issueCode: null,
    problem: null,
    retryable: false,
  }
}

export type ReviewedDocument = Pick<ReviewSubject, 'path' | 'revision'> & { id: string }

const mostTargets = 100
const batchSize = 10

/** Saves on what the judgments of a memory review rest; answers the ids of the proofs. */
export async function archiveReview(
  context: TurnContext,
  run: RoutineOccurrence,
  routineId: RoutineId,
  judgments: MemoryReviewJudgment[],
  documents: ReviewedDocument[],
) {
  if (judgments.length > mostTargets) {
    throw new ProductError('validation-failed', 'Review proof exceeds its target bound.')
  }
  const { reviews } = new RoutineTurnJournal(context, run, routineId)
  const contextHash = recordDigest(['review-result-proof-1', run.occurrenceId, routineId])
  const proofIds: string[] = []
  for (const batched of chunksOf(judgments, batchSize)) {
    const targets = batched.map((judgment) => [judgment.targetDocumentId, judgment.targetRevision])
    const batch: MemoryReviewBatch = {
      batchId: recordDigest(targets),
      contextHash,
      workspaceSnapshotHash: null,
      judgments: batched,
    }
    const subjects = batched.map((judgment) => [
      judgment.targetDocumentId,
      readExpectationsOf(judgment, documents),
    ])
    proofIds.push(await reviews.saveProof(batch, Object.fromEntries(subjects)))
  }
  return proofIds
}
