import { ResearchWindowRefusal, researchWindowEnded } from '../records/briefing.ts'
import type { RunRequest } from '../records/runRequests.ts'

/**
 * Why a run may make no more tool calls, once the time for its research is over; the model then
 * finishes with the evidence that it has.
 */
export function researchEnd({
  briefingExecution,
  routineExecution,
}: Pick<RunRequest, 'briefingExecution' | 'routineExecution'>) {
  if (researchWindowEnded(briefingExecution)) return ResearchWindowRefusal
  const deadline = routineExecution?.researchDeadlineAt
  if (deadline !== undefined && Date.now() >= deadline) {
    return {
      rule: 'routine-review-finalization',
      policyVersion: 'routine-review-timing-v1',
      reason:
        'The review research window has ended. Stop tool calls and return the requested judgments now using only evidence already received. Omit unfinished targets rather than inventing conclusions or claiming they were reviewed.',
    }
  }
}
