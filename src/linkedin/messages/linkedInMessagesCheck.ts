/*
 * Decides whether a claimed review of the conversations really is finished, by reading the store
 * again. capture notes the selected account when work begins, and verify compares it with the
 * current one before judging the review itself. Turned off or switched, the claim is superseded.
 */
import { recordDigest } from '../../shared/node/supervision/recordDigest.ts'
import type { LinkedInAccountReview } from '../../shared/records/linkedIn.ts'
import type {
  CompletionCheck,
  ReceiptClaim,
} from '../../supervision/completion/CompletionVerifier.ts'
import { linkedInEvidenceRevision } from '../evidenceRevisions.ts'
import { judgeCompletion } from '../judgeCompletion.ts'
import { draftsTarget } from './LinkedInMessagesService.ts'
import type { LinkedInMessagesStore } from './LinkedInMessagesStore.ts'
import { needsJudgment } from './needsJudgment.ts'

/** A review is done when all that was found is read and judged, for the account it began with. */
export function linkedInMessagesCheck(store: Pick<LinkedInMessagesStore, 'read'>): CompletionCheck {
  return {
    async capture() {
      // A missing selection is folded here just as in verify, so the two have to change together.
      return { linkedInAccount: (await store.read()).selectedAccount ?? '' }
    },
    async verify(claim) {
      const { settings, selectedAccount, accounts } = await store.read()
      const { expectedRevisions } = claim.work
      const isSame = (selectedAccount ?? '') === expectedRevisions.linkedInAccount
      const review = accounts.find(({ account }) => account.profileUrl === selectedAccount)
      const status = settings.enabled && isSame ? judgeReview(claim, review) : 'superseded'
      const isVerified = status === 'verified'
      return {
        status,
        evidence: isVerified ? recordDigest(review!) : claim.receipt.stepId,
        targets: isVerified ? claim.receipt.completedTargetIds : [],
      }
    },
  }
}

function judgeReview(claim: ReceiptClaim, review: LinkedInAccountReview | undefined) {
  // Goes before the drafts case, because drafts too are done only when no conversation needs
  // judgment.
  if (!review || review.threads.some((thread) => needsJudgment(review, thread))) {
    return 'needs-recovery'
  }
  // A drafts run opens no scan, so the scan fields below say nothing about it.
  if (claim.receipt.completedTargetIds.includes(draftsTarget)) return 'verified'
  const { discoveryComplete, pending, lastCheckedAt, completion } = review
  if (!discoveryComplete || pending.length > 0 || !lastCheckedAt) return 'needs-recovery'
  return judgeCompletion(claim, completion, linkedInEvidenceRevision(review))
}
