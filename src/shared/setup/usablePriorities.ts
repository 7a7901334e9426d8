import {
  claimsNoReplyWithoutEvidence,
  type Priority,
  type WorkingPicture,
} from '../records/workingPicture.ts'

/**
 * The priorities that are worth showing as the result of the set-up. What the user has stated needs
 * no proof, but the search for a finding only ends once there is no room left for one.
 */
export function usablePriorities({
  priorities,
  evidence,
}: Pick<WorkingPicture, 'priorities' | 'evidence'>) {
  const isFullOfOwn =
    priorities.length === mostPriorities && priorities.every(({ origin }) => origin === 'user')
  const sources = new Set(evidence.filter(({ kind }) => kind !== 'user').map(({ id }) => id))
  return priorities.filter((priority) =>
    priority.origin === 'user'
      ? isFullOfOwn || Boolean(priority.grounding?.length)
      : isUsefulFinding(priority, sources),
  )
}

const mostPriorities = 3

/** What a model says when it has found nothing. */
const stockTitle =
  /^(move your current priority forward|review your (email|calendar)|prepare (three|3) questions)$/i

function isUsefulFinding(priority: Priority, sources: ReadonlySet<string>) {
  const { title, reason, nextAction, evidenceIds, grounding = [] } = priority
  return (
    reason.trim() !== '' &&
    nextAction.trim() !== '' &&
    !stockTitle.test(title.trim()) &&
    !claimsNoReplyWithoutEvidence(priority) &&
    grounding.some(({ evidenceId }) => evidenceIds.includes(evidenceId) && sources.has(evidenceId))
  )
}
