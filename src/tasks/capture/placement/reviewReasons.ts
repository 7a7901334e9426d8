/*
 * Collects the doubts about one proposal from its flags, its quote and the observations behind it.
 * Who said it is checked only for a promise with an explicit actor, and the date only when there
 * is one.
 */
import type { CaptureObservation, CaptureProposal } from '../captureRecords.ts'
import { isSaidByActor } from './isSaidByActor.ts'
import { quoteNamesDate } from './quoteNamesDate.ts'

/** Why the user should look at a proposal before it becomes a task; none for a plain promise. */
export async function captureReviewReasons(
  proposal: CaptureProposal,
  supporting: readonly CaptureObservation[],
  timezone: string,
) {
  const { actionKind, quote, due, sourceOccurredAt: at } = proposal
  const isPromise = actionKind === 'commitment'
  // Each key is a reason and its value tells whether it applies. A commitment also gets the key
  // suggested-commitment, but with false, so the filter at the end drops it.
  const reasons: Record<string, boolean> = {
    [`suggested-${actionKind}`]: !isPromise,
    'action-not-explicit': !proposal.explicitAction,
    'actor-not-explicit':
      !proposal.explicitActor || (isPromise && !isSaidByActor(proposal, supporting)),
    'identity-ambiguous': proposal.ambiguousIdentity,
    'hypothetical-language': proposal.hypothetical,
    'conditional-language': proposal.conditional,
    question: proposal.question || /\?["'”’)\s]*$/.test(quote),
    'due-date-not-explicit': due !== null && !(await quoteNamesDate(quote, due, { at, timezone })),
  }
  return Object.keys(reasons).filter((reason) => reasons[reason])
}
