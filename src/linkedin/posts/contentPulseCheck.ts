/*
 * Decides whether the claim of a finished run holds against what is stored. `capture` notes the
 * selected account and the generation; `verify` reads both again, compares them with those in the
 * claim, and then looks for gaps in the account's review before the completion itself is judged.
 */
import { recordDigest } from '../../shared/node/supervision/recordDigest.ts'
import type { CompletionCheck } from '../../supervision/completion/CompletionVerifier.ts'
import { contentPulseEvidenceRevision } from '../evidenceRevisions.ts'
import { judgeCompletion } from '../judgeCompletion.ts'
import type { LinkedInMessagesStore } from '../messages/LinkedInMessagesStore.ts'
import type { ContentPulseStore } from './ContentPulseStore.ts'

interface Needs {
  /** Knows the selected account. */
  messages: Pick<LinkedInMessagesStore, 'read'>
  posts: Pick<ContentPulseStore, 'read'>
}

/** The posts are followed when all of the scan's days have their figures, for the same account. */
export function contentPulseCheck({ messages, posts }: Needs): CompletionCheck {
  const readBasis = async () => {
    const [{ selectedAccount }, state] = await Promise.all([messages.read(), posts.read()])
    const linkedInAccount = selectedAccount ?? ''
    // The generation is kept as text, since `verify` compares it strictly with the text in the
    // claim.
    return { state, basis: { linkedInAccount, pulseGeneration: String(state.generation) } }
  }
  return {
    async capture() {
      return (await readBasis()).basis
    },
    async verify(claim) {
      const { state, basis } = await readBasis()
      const { linkedInAccount, pulseGeneration } = claim.work.expectedRevisions
      const isSame =
        state.settings.enabled &&
        basis.linkedInAccount === linkedInAccount &&
        basis.pulseGeneration === pulseGeneration
      const failed = (status: 'superseded' | 'needs-recovery') => ({
        status,
        evidence: claim.receipt.stepId,
        targets: [],
      })
      // Comes before the search for gaps: after a change of account, settings or history, missing
      // figures say nothing about the claimed work.
      if (!isSame) return failed('superseded')
      const review = state.accounts.find(({ account }) => account.profileUrl === linkedInAccount)
      if (!review) return failed('needs-recovery')
      const { scan, coverage, lastCheckedAt, completion, observations, followers } = review
      // Both the post and an observation of it must be there; the observation may come from an
      // earlier scan.
      const isObserved = (id: string) =>
        review.posts.some((post) => post.id === id) &&
        observations.some(({ postId }) => postId === id)
      // Missing coverage fails, but coverage without posts passes. Followers need one entry, which
      // may hold empty figures when that page couldn't be read.
      const isWhole =
        !scan && lastCheckedAt && coverage?.postIds.every(isObserved) && followers.length > 0
      if (!isWhole) return failed('needs-recovery')
      const status = judgeCompletion(claim, completion, contentPulseEvidenceRevision(review))
      if (status !== 'verified') return failed(status)
      return {
        status,
        evidence: [lastCheckedAt, coverage, recordDigest(observations), recordDigest(followers)],
        targets: claim.receipt.completedTargetIds,
      }
    },
  }
}
