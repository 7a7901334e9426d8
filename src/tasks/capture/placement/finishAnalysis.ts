/*
 * Takes a reviewed batch from proposals to published progress. `reconcile` places the proposals,
 * the receipt records what came of them, and the publication joins that receipt to the range and
 * keys that `publishCapture` works from. Each step needs the result of the one before, and
 * `pass.assertCurrent()` is awaited between them, so a rejection there stops the work before the
 * next write.
 */
import type { CapturePublication } from '../../../shared/node/supervision/capturePublication.ts'
import { restoreParticipants } from '../analysis/todayParticipants.ts'
import type { CapturePass } from '../CapturePass.ts'
import type { CaptureReviewedReady } from '../captureRecords.ts'
import type { CapturePassResult } from '../TaskCaptureService.ts'
import { publishCapture } from './publishCapture.ts'
import { reconcile } from './reconcile.ts'

/** Places the tasks of a batch, and records what became of them. */
export async function finishAnalysis(
  pass: CapturePass,
  ready: CaptureReviewedReady,
): Promise<Omit<CapturePassResult, 'priorProof'>> {
  const { needs, execution, startedAt } = pass
  await pass.assertCurrent()
  pass.reserve()
  // A daily context made on another date is left alone, even when the run is local.
  if (execution.localOnly && ready.dailyContextKey && ready.dailyDate === pass.localDate)
    await restoreParticipants(pass)

  const { placements, accepted, queued } = await reconcile(pass, ready)
  if (accepted.length > 0) needs.acceptedAutomatically(accepted)
  // Read after the placing, so the duration includes it. A clock that was set back meanwhile gives
  // 0, not a negative duration.
  const completedAt = pass.now
  await pass.assertCurrent()
  const receipt = await needs.files.writeReceipt({
    ...ready.summary,
    startedAt,
    completedAt,
    proposed: ready.proposed,
    placements,
    durationMilliseconds: Math.max(0, Date.parse(completedAt) - Date.parse(startedAt)),
    automaticallyAdded: accepted.length,
    reviewQueued: queued,
    outcome: 'succeeded',
    errorCode: null,
  })
  const { effectiveProfile, fallbackReason, acquisitionKey } = ready
  const publication: CapturePublication = {
    kind: 'task-capture',
    from: ready.from,
    through: ready.through,
    setup: ready.setup,
    savedEvidenceOnly: ready.savedEvidenceOnly,
    sourceRevisions: ready.sourceRevisions,
    receipt,
    effectiveProfile,
    fallbackReason,
    recoveryKey: ready.recoveryKey,
    ...(acquisitionKey && { acquisitionKey }),
  }
  // Saved before it is carried out, so a stop inside `publishCapture` leaves a record from which
  // it can be repeated.
  await pass.assertCurrent()
  await execution.publication?.save(publication)
  const status = await publishCapture(pass, publication)
  if (accepted.length + queued > 0) needs.changed(null)
  return { status, receipt, effectiveProfile, fallbackReason }
}
