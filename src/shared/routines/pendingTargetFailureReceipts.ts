/*
 * Turns the target failures recorded so far in an active run into partial receipts, one for each
 * failure that may be shown. They come from the review continuation if there is one, and otherwise
 * from the outcomes of the run's continuation. A run that isn't active yields none.
 */
import { reviewContinuationOf } from '../records/reviewContinuation.ts'
import type { RoutineOccurrence } from '../records/routineOccurrence.ts'
import type { StepReceipt } from '../records/routineProgress.ts'
import { routineTitle } from './BuiltInRoutines.ts'
import { accountTargetRange } from './calendarTargets.ts'
import { isActiveOccurrence } from './occurrenceAdmission.ts'
import { issueCodeForProblem } from './stepReceiptProblem.ts'
import { substituteReceipt } from './stepReceipts.ts'

/** The targets that a run has already failed while it still works on others. */
export function pendingTargetFailureReceipts(occurrence: RoutineOccurrence): StepReceipt[] {
  if (!isActiveOccurrence(occurrence)) return []
  const { routineIds, targetIds, continuation } = occurrence
  const review = reviewContinuationOf(occurrence)
  // Without a review, only these two routines report early; a run that has both reports under
  // calendar-refresh.
  const stepId =
    review?.routineId ??
    (['calendar-refresh', 'daily-briefing'] as const).find((id) => routineIds.includes(id))
  if (!stepId) return []

  const outcomes = review ? review.failures : (continuation?.targetOutcomes ?? [])
  return outcomes.flatMap(({ targetId, observedAt, problem }) => {
    // A review's failure counts only while its target still belongs to the run. Elsewhere the id
    // must be readable as an account's range. Outcomes without a problem are passed over.
    const isShown = review ? targetIds.includes(targetId) : accountTargetRange(targetId)
    if (!problem || !isShown) return []
    return substituteReceipt({
      stepId,
      title: routineTitle(stepId),
      outcome: 'partial',
      summary: problem.summary,
      startedAt: observedAt,
      completedAt: observedAt,
      failedTargetIds: [targetId],
      targetProblems: { [targetId]: problem },
      targetObservedAt: { [targetId]: observedAt },
      issueCode: issueCodeForProblem(problem),
      retryable: true,
      problem,
    })
  })
}
