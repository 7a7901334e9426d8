/*
 * Decides whether a run's claimed result still holds, by comparing the stored stamp's profile and
 * evidence digests first and its operation and times afterwards.
 */
import { dispatchScopeKey } from '../shared/node/supervision/dispatchScopeKey.ts'
import type { SourceCompletionStamp } from '../shared/records/linkedIn.ts'
import type { ReceiptClaim } from '../supervision/completion/CompletionVerifier.ts'
import { runProfileRevision } from './evidenceRevisions.ts'

/** Whether the last complete scan is this run's, and what it found still stands. */
export function judgeCompletion(
  { occurrence, receipt, work }: ReceiptClaim,
  completion: SourceCompletionStamp | undefined,
  evidenceRevision: string,
) {
  const profile = occurrence.requestedProfile ?? occurrence.effectiveProfile
  const isCurrent =
    profile &&
    completion?.profileRevision === runProfileRevision(profile) &&
    completion.evidenceRevision === evidenceRevision
  if (!isCurrent) return 'needs-recovery'
  const completedAt = Date.parse(completion.completedAt)
  // Another operation's stamp supersedes this claim only if it finished later than the receipt; an
  // equal time still needs recovery.
  if (completion.operationId !== dispatchScopeKey(occurrence)) {
    return completedAt > Date.parse(receipt.completedAt) ? 'superseded' : 'needs-recovery'
  }
  // A stamp from before the work was admitted doesn't count.
  return completedAt >= Date.parse(work.admittedAt) ? 'verified' : 'needs-recovery'
}
