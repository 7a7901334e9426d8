/*
 * Carries out a saved publication: it checks the receipt, moves the checkpoint and writes the
 * status that it returns. A batch with more to follow only gets a running status, since its range
 * isn't finished. For the last one `advance` works out the new marks without writing, and only
 * after checkpoint and status are written are saved sources acknowledged and staged work removed.
 * `pass.assertCurrent()` is awaited before each of these writes.
 */
import { diagnostics } from '../../../shared/diagnostics/DiagnosticsFacade.ts'
import { latestTimestamp } from '../../../shared/errors/latestTimestamp.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import type { CapturePublication } from '../../../shared/node/supervision/capturePublication.ts'
import { type CaptureStatus, captureBatchHasMore } from '../../../shared/records/taskCapture.ts'
import { type CaptureCheckpoint, mergeCoveredRange } from '../CaptureFiles.ts'
import type { CapturePass } from '../CapturePass.ts'
import { accountKey } from '../evidence/gatherEvidence.ts'

/** Says how far capture has come, once all that a batch has placed is there. Can be done again. */
export async function publishCapture(
  pass: CapturePass,
  publication: CapturePublication,
): Promise<CaptureStatus> {
  const { files, setupProgress } = pass.needs
  const { receipt, setup, savedEvidenceOnly, sourceRevisions, recoveryKey } = publication
  await pass.assertCurrent()
  // Comes before any write: once the marks have moved, the evidence behind them counts as dealt
  // with, so its placements have to be certain first.
  if ((await files.verifyReceipt(receipt)) === 'uncertain') {
    const message = 'Saved task placements need verification before source acknowledgement.'
    throw new ProductError('uncertain-outcome', message)
  }
  const before = await files.checkpoint()
  // The attempt is dated by the receipt and not by the clock, so a repeat writes the same time.
  const { batch, historical, startedAt: lastAttemptedAt } = receipt
  const { lastSucceededAt } = before
  if (batch && captureBatchHasMore(batch)) {
    await pass.assertCurrent()
    const backfill = historical ? 'running' : 'complete'
    return files.writeStatus({
      phase: 'running',
      backfill,
      lastAttemptedAt,
      lastSucceededAt,
      message: null,
    })
  }

  const next = advance(before, publication)
  await pass.assertCurrent()
  // In setup `advance` returns the old marks, and nothing is written at all.
  if (!setup) await files.writeCheckpoint(next)
  await pass.assertCurrent()
  const status = await files.writeStatus({
    phase: 'idle',
    backfill: next.coveredRanges.length > 0 ? 'complete' : 'pending',
    lastAttemptedAt,
    lastSucceededAt: next.lastSucceededAt,
    message: null,
  })
  await pass.assertCurrent()
  // Follows the checkpoint, so a stop in between leaves sources unacknowledged rather than
  // acknowledged without their mark.
  if (savedEvidenceOnly) await setupProgress.acknowledge(sourceRevisions)
  await pass.assertCurrent()
  // A receipt that belongs to a batch leaves the recovery stage in place, even when it is the
  // last.
  if (recoveryKey && !batch) await forget(() => pass.stages?.remove(recoveryKey))
  const { acquisitionKey } = publication
  if (acquisitionKey) await forget(() => pass.acquisitionStages?.remove(acquisitionKey))
  return status
}

/** The marks from which the next pass goes on: each only past what was really read. */
function advance(before: CaptureCheckpoint, publication: CapturePublication): CaptureCheckpoint {
  const { receipt, from, through, setup, savedEvidenceOnly } = publication
  if (setup) return before
  const { historical, sourceFailures, sourceGaps, sourceObservations = [], completedAt } = receipt
  const { sourceCoverageComplete, sourceAcquisitionComplete } = receipt
  // A historical pass never touches the marks of current reading. It adds its range only when it
  // worked from saved evidence and met no gaps.
  if (historical) {
    const isCovered = savedEvidenceOnly && !sourceGaps?.length
    const added = { from, through, completedAt }
    return isCovered
      ? { ...before, coveredRanges: mergeCoveredRange(before.coveredRanges, added) }
      : before
  }
  // Calendars and notes of that time are still to be read.
  if (savedEvidenceOnly) return { ...before, waitingSince: before.waitingSince ?? completedAt }

  // Accounts that were read get their own mark even if the pass as a whole falls short, so one
  // failing account doesn't hold back the others.
  const accounts = { ...before.accounts }
  for (const { access } of sourceObservations) {
    const key = accountKey(access)
    accounts[key] = latestTimestamp(accounts[key], through) ?? through
  }
  // A failure always counts. Incomplete coverage counts only if the acquisition isn't complete
  // either, and coverage that isn't stated doesn't count.
  const isIncomplete =
    sourceFailures?.length || (sourceCoverageComplete === false && !sourceAcquisitionComplete)
  if (isIncomplete) {
    // Until a first success the earliest start is kept: if passes from 1 May and then from 3 May
    // both fall short, it stays 1 May.
    const unfinishedFrom = before.lastSucceededAt ? null : (before.unfinishedFrom ?? from)
    return { ...before, accounts, unfinishedFrom, waitingSince: null }
  }
  const lastSucceededAt = latestTimestamp(before.lastSucceededAt ?? undefined, through) ?? through
  // The common mark now holds for all accounts, so the separate ones and the notes of unfinished
  // work are cleared.
  const settled = { accounts: {}, unfinishedFrom: null, waitingSince: null }
  return { ...before, ...settled, lastSucceededAt }
}

/** What stays behind is forgotten with its work. */
async function forget(remove: () => Promise<unknown> | undefined) {
  // Checkpoint and status are already written here, so a failed removal is reported and not
  // thrown. `remove` gives undefined when the pass has no such stages.
  try {
    await remove()
  } catch (failure) {
    diagnostics.capture('routine.checkpoint', failure, { stage: 'storage' })
  }
}
