import type { LinkedInAccountReview, LinkedInThreadReview } from '../../shared/records/linkedIn.ts'
import { isLeftOut } from '../itemFailures.ts'

/** Whether a conversation has changed since it was judged, or the user wants another draft. */
export function needsJudgment(review: LinkedInAccountReview, thread: LinkedInThreadReview) {
  const { muted, regenerate, judgedRevision, revision, evidence } = thread
  if (muted || (!regenerate && judgedRevision === revision)) return false
  return !isLeftOut(review, { item: evidence.url, revision })
}
