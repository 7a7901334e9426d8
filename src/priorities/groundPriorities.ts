/*
 * Checks a draft against the evidence it was made from and returns a new draft. A quote that does
 * not fit merely falls away, whereas an unknown evidence id fails the whole draft.
 */
import { ProductError } from '../shared/errors/ProductError.ts'
import {
  claimsNoReplyWithoutEvidence,
  type PictureEvidence,
  type WorkingPictureDraft,
} from '../shared/records/workingPicture.ts'

/** Keeps only quotes that stand in the evidence, and no claim that a reply is missing without one. */
export function groundPriorities(
  draft: WorkingPictureDraft,
  evidence: PictureEvidence[],
): WorkingPictureDraft {
  // Quotes are sorted out first, so that the filter after it judges a priority by the quotes that
  // remain.
  const priorities = draft.priorities
    .map((priority) => ({
      ...priority,
      grounding: (priority.grounding ?? []).filter(
        ({ evidenceId, quote }) =>
          priority.evidenceIds.includes(evidenceId) &&
          evidence.some(
            ({ id, kind, text }) => id === evidenceId && kind !== 'user' && text.includes(quote),
          ),
      ),
    }))
    .filter((priority) => !claimsNoReplyWithoutEvidence(priority))
  // Priorities dropped above are no longer looked at, so their ids cannot fail the draft.
  const known = new Set(evidence.map(({ id }) => id))
  if (priorities.every(({ evidenceIds }) => evidenceIds.every((id) => known.has(id))))
    return { ...draft, priorities }
  const message =
    'A proposed priority could not be matched to its source. Try preparing your priorities again.'
  throw new ProductError('validation-failed', message)
}
