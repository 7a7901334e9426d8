import type { RunRequest } from '../records/runRequests.ts'

/**
 * Why a run may make no more tool calls, once the time for its research is over; the model then
 * finishes with the evidence that it has.
 */
export function researchEnd({
  briefingExecution,
  routineExecution,
}: Pick<RunRequest, 'briefingExecution' | 'routineExecution'>) {
  if (briefingExecution?.stage === 'research' && isPast(briefingExecution.researchDeadlineAt)) {
    return {
      rule: 'briefing-finalization',
      policyVersion: 'briefing-timing-v1',
      reason:
        'The research window has ended. Do not make more tool calls. Finish the requested JSON briefing now using evidence already received. Describe any unverified or unfinished research in partialReason; do not claim complete coverage or invent missing facts.',
    }
  }
  if (isPast(routineExecution?.researchDeadlineAt)) {
    return {
      rule: 'routine-review-finalization',
      policyVersion: 'routine-review-timing-v1',
      reason:
        'The review research window has ended. Stop tool calls and return the requested judgments now using only evidence already received. Omit unfinished targets rather than inventing conclusions or claiming they were reviewed.',
    }
  }
}

function isPast(time: number | undefined) {
  return time !== undefined && Date.now() >= time
}
