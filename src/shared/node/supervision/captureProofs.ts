import { isSameJson } from '../../isSameJson.ts'
import type { RoutineOccurrence } from '../../records/routineOccurrence.ts'
import type { StepReceipt } from '../../records/routineProgress.ts'
import { type CaptureBatch, captureBatchHasMore } from '../../records/taskCapture.ts'
import {
  type CapturePublication,
  captureBatchCheckpointSchema,
  capturePublicationSchema,
} from './capturePublication.ts'
import { recordDigest } from './recordDigest.ts'
import { canGoOn, type WorkRecord } from './workRecord.ts'

/** The target that stands for one pass of a capture. */
export function captureBatchTarget({ plan, index }: CaptureBatch) {
  return `capture-batch:${plan}:${index}`
}

/** Whether a run's receipts bear out the capture pass that a work has saved. */
export function captureBatchProven(work: WorkRecord, occurrence: RoutineOccurrence) {
  const batch = savedBatch(work, occurrence)
  if (!batch) return false
  return captureSteps(occurrence).some(({ priorProof, captureReceipt, verification }) => {
    if (priorProof?.id === batch.proof.id && priorProof.pages === batch.proof.pages) return true
    if (!captureReceipt || recordDigest(captureReceipt) !== batch.receipt) return false
    const isVerified = verification?.status === 'verified' && verification.workId === work.id
    return isVerified || hasReconciledEffects(work)
  })
}

/** Whether a run's receipts prove a publication with further passes, so that it need not be read. */
export function captureBatchVerified(
  work: WorkRecord,
  occurrence: RoutineOccurrence,
  publication: CapturePublication,
) {
  const { batch } = publication.receipt
  const saved = savedBatch(work, occurrence)
  if (!saved || !batch || !captureBatchHasMore(batch)) return false
  if (saved.publication !== recordDigest(publication) || !isCurrentPublication(work)) return false
  return (
    captureBatchProven(work, occurrence) ||
    captureSteps(occurrence).some(
      (step) =>
        step.outcome === 'completed' &&
        step.completedTargetIds.includes(captureBatchTarget(batch)) &&
        publishes(step, work, publication),
    )
  )
}

/** Whether a run's receipts prove a publication that had to leave some sources out. */
export function capturePublicationVerified(work: WorkRecord, occurrence: RoutineOccurrence) {
  const { routineIds, state } = occurrence
  const publication = savedPublication(work)
  return (
    publication !== undefined &&
    !!publication.receipt.sourceFailures?.length &&
    isCaptureOf(work, occurrence) &&
    routineIds.includes('task-capture') &&
    state !== 'cancelled' &&
    state !== 'skipped' &&
    work.state !== 'cancelled' &&
    work.state !== 'superseded' &&
    work.state !== 'complete' &&
    isCurrentPublication(work) &&
    captureSteps(occurrence).some(
      (step) => step.outcome === 'partial' && publishes(step, work, publication),
    )
  )
}

/** Whether a later work may build on the capture pass that this one has finished. */
export function captureBatchSettled(work: WorkRecord, occurrence: RoutineOccurrence) {
  const publication = savedPublication(work)
  return (
    publication !== undefined &&
    hasSettledEffects(work) &&
    (captureBatchVerified(work, occurrence, publication) || captureBatchProven(work, occurrence))
  )
}

/** Whether a later work may use again what this one read for its publication. */
export function publishedCaptureSettled(work: WorkRecord, occurrence: RoutineOccurrence) {
  return hasSettledEffects(work) && capturePublicationVerified(work, occurrence)
}

function savedBatch(work: WorkRecord, occurrence: RoutineOccurrence) {
  if (!isCaptureOf(work, occurrence)) return undefined
  return captureBatchCheckpointSchema.safeParse(work.checkpoint.captureBatch).data
}

function savedPublication({ checkpoint }: WorkRecord) {
  return capturePublicationSchema.safeParse(checkpoint.publication).data
}

function isCaptureOf({ routineId, workspaceId, checkpoint }: WorkRecord, run: RoutineOccurrence) {
  return (
    routineId === 'task-capture' &&
    workspaceId === run.workspaceId &&
    checkpoint.occurrenceId === run.occurrenceId
  )
}

function captureSteps({ stepReceipts }: RoutineOccurrence) {
  return stepReceipts.filter(({ stepId }) => stepId === 'task-capture')
}

/** Whether a step was verified for a work's publication and carries its very receipt. */
function publishes(
  { verification, captureReceipt }: StepReceipt,
  { id, checkpoint }: WorkRecord,
  { receipt }: CapturePublication,
) {
  return (
    verification?.status === 'verified' &&
    verification.workId === id &&
    verification.generation === checkpoint.publicationGeneration &&
    isSameJson(captureReceipt, receipt)
  )
}

/** A publication of an older generation counts once its effects were compared for this one. */
function isCurrentPublication(work: WorkRecord) {
  const { publicationGeneration } = work.checkpoint
  return (
    work.effect !== 'external-mutation' &&
    (publicationGeneration === work.generation || hasEffectsOfGeneration(work))
  )
}

function hasEffectsOfGeneration({ expectedRevisions, generation }: WorkRecord) {
  return expectedRevisions.effectsGeneration === String(generation)
}

function hasReconciledEffects(work: WorkRecord) {
  return (
    canGoOn(work) &&
    work.effectSummary.unsettled === 0 &&
    work.expectedRevisions.effectsReconciled !== undefined &&
    hasEffectsOfGeneration(work)
  )
}

function hasSettledEffects({ effectSummary, state }: WorkRecord) {
  return effectSummary.unsettled === 0 && state !== 'reconcile'
}
