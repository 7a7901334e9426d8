/*
 * Closes a turn that has finished one batch of a task capture and puts its run back in the queue.
 * The request's owner leads to the work and its run, and the publication saved on the work is what
 * the receipt is measured against. Once they agree, the receipt becomes a proof, the work waits
 * with a reference to it, and the run carries the continuation. The next batch's receipt must name
 * that reference as its prior proof, which chains the batches together.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import {
  type CaptureBatchRequest,
  captureBatchRequestSchema,
} from '../../shared/node/routineStore/captureBatchRequest.ts'
import { captureBatchTarget } from '../../shared/node/supervision/captureProofs.ts'
import {
  type CaptureBatchCheckpoint,
  type CapturePublication,
  captureBatchCheckpointSchema,
  capturePublicationSchema,
} from '../../shared/node/supervision/capturePublication.ts'
import {
  type CheckpointProof,
  isCleanReceipt,
} from '../../shared/node/supervision/checkpointProofs.ts'
import { recordDigest } from '../../shared/node/supervision/recordDigest.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { CheckpointProofReference } from '../../shared/records/routineProgress.ts'
import { captureBatchHasMore } from '../../shared/records/taskCapture.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { saveOccurrence } from '../runs/saveOccurrence.ts'
import { addReceiptProof } from './receiptProof.ts'
import { stageOwner } from './stageOwner.ts'

/** Ends a turn of a task capture that has finished one batch, and queues its run for the next one. */
export function checkpointCaptureBatch(
  database: RoutineDatabase,
  value: CaptureBatchRequest,
): RoutineOccurrence {
  const request = captureBatchRequestSchema.parse(value)
  // Proof, work and run are saved in one transaction, so that the run isn't queued apart from the
  // work and the proof it goes on from.
  return database.transaction(() => {
    const { work, run } = stageOwner(database, request.owner)
    // Read from the stored work and not from the request. If it doesn't parse, the turn is refused
    // just like one whose receipt doesn't match.
    const publication = capturePublicationSchema.safeParse(work.checkpoint.publication).data
    if (!publication || !finishesBatch(work, publication, request)) {
      throw new ProductError(
        'validation-failed',
        'Capture continuation requires an exact verified unfinished batch.',
      )
    }
    const { id: workId, workspaceId, generation } = work
    const proof: CheckpointProof = { workId, workspaceId, generation, receipt: request.receipt }
    // The proof comes first because its reference goes into the work's new checkpoint.
    const reference = addReceiptProof(database, work, proof)
    const queued = queueNextBatch(run, publication, request)
    database.supervision.save('work', awaitNextBatch(work, run, publication, reference, request))
    saveOccurrence(database, queued)
    return queued
  })
}

/**
 * Holds the receipt to the exact batch: it must be verified for this work and generation, repeat
 * the published capture receipt, name this batch as its one completed target, and continue with
 * the published range.
 */
function finishesBatch(
  { id, generation, routineId, effect, state, checkpoint }: WorkRecord,
  { receipt: published, from, through }: CapturePublication,
  { receipt, continuation }: CaptureBatchRequest,
) {
  const { batch, sourceAnalysisComplete, sourceCoverageComplete } = published
  const { verification } = receipt
  // Before the first batch nothing is saved, so the receipt must have no prior proof either. From
  // the second batch on, it must name the proof saved by the batch before.
  const saved = captureBatchCheckpointSchema.safeParse(checkpoint.captureBatch).data
  return (
    routineId === 'task-capture' &&
    effect !== 'external-mutation' &&
    state === 'active' &&
    batch !== undefined &&
    captureBatchHasMore(batch) &&
    !sourceAnalysisComplete &&
    !sourceCoverageComplete &&
    receipt.stepId === 'task-capture' &&
    isCleanReceipt(receipt) &&
    verification?.status === 'verified' &&
    verification.workId === id &&
    verification.generation === generation &&
    isSameJson(receipt.captureReceipt, published) &&
    isSameJson(receipt.completedTargetIds, [captureBatchTarget(batch)]) &&
    isSameJson(receipt.priorProof, saved?.proof) &&
    isSameJson(continuation.targetIds, [from, through])
  )
}

/** The execution token changes with the batch, so that the turn that has ended can't write any more. */
function awaitNextBatch(
  work: WorkRecord,
  { occurrenceId }: RoutineOccurrence,
  publication: CapturePublication,
  proof: CheckpointProofReference,
  { receipt }: CaptureBatchRequest,
): WorkRecord {
  // The hint is taken out so that the next turn doesn't inherit it; the other checkpoint fields
  // stay unless they are set anew below.
  const { localContinuationHint: _, ...checkpoint } = work.checkpoint
  const captureBatch: CaptureBatchCheckpoint = {
    publication: recordDigest(publication),
    receipt: recordDigest(publication.receipt),
    proof,
  }
  // The raised revision tells this state from the one the ended turn knew. `nextEligibleAt` is the
  // time at which the batch was completed, so no further delay is added.
  return {
    ...work,
    revision: work.revision + 1,
    state: 'pending',
    stage: 'verification',
    retentionPinned: true,
    nextEligibleAt: new Date(receipt.completedAt).toISOString(),
    checkpoint: {
      ...checkpoint,
      captureBatch,
      executionToken: `capture-checkpoint:${captureBatch.publication}`,
      lastAttemptId: occurrenceId,
      lastAttemptState: 'queued',
    },
  }
}

function queueNextBatch(
  run: RoutineOccurrence,
  { effectiveProfile, fallbackReason }: CapturePublication,
  { receipt, continuation }: CaptureBatchRequest,
): RoutineOccurrence {
  // An earlier receipt of the same step is replaced, so a run holds one receipt for the step after
  // two batches and not two.
  const others = run.stepReceipts.filter(({ stepId }) => stepId !== receipt.stepId)
  return {
    ...run,
    state: 'queued',
    completedAt: null,
    attention: 'none',
    message: 'Task Capture will continue.',
    continuation,
    effectiveProfile,
    fallbackReason,
    stepReceipts: [...others, receipt],
  }
}
