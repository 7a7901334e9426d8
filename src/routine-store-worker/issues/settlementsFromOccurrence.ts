/*
 * Works out which issues a run has put right, from records alone. The run must have a state with
 * results, and for an issue it must share the access scope and workspace of the run the issue was
 * found in. Receipts of the issue's step are then weighed: an issue with targets is settled target
 * by target, one without as a whole. Both ways compare times with the last sighting of the
 * trouble, so that an older success settles nothing, and ask for a new reading where the failure
 * was about a source.
 */
import type { IssueSettlement } from '../../shared/node/routineStore/issueSettlement.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import type { StepReceipt } from '../../shared/records/routineProgress.ts'
import { type SourceAccess, sourceAccessCovers } from '../../shared/records/sources.ts'
import { calendarRangeOf } from '../../shared/routines/calendarTargets.ts'
import { hasResults, isLater, isMadeGood } from '../../shared/routines/IssueEntries.ts'
import { accessScopeKey } from '../../shared/routines/issueKeys.ts'
import { isWholeRun, limitsOf } from '../../shared/routines/showRun.ts'
import { routineNeedsAttention, routineOfStep } from '../../shared/routines/stepReceipts.ts'
import { completedTargets, targetObservedAt } from '../../shared/routines/targetCompletion.ts'
import { lastSeenAt, sourceAccessOf } from './issueTargets.ts'

/**
 * What a run has done of the things that issues complain of. `sources` are the runs that the issues
 * were found in; a run with other access than theirs proves nothing for them.
 */
export function settlementsFromOccurrence(
  issues: RoutineIssue[],
  sources: RoutineOccurrence[],
  run: RoutineOccurrence,
  { discovery = true } = {},
): IssueSettlement[] {
  if (!hasResults(run.state)) return []
  const accessScope = accessScopeKey(run)
  return issues.flatMap((issue) => {
    const source = sources.find(({ occurrenceId }) => occurrenceId === issue.occurrenceId)
    const isSameAccess = source && accessScopeKey(source) === accessScope
    // An issue whose source run isn't among `sources` is passed over as well, since there is no
    // access to compare.
    if (!isSameAccess || issue.workspaceId !== run.workspaceId) return []
    return run.stepReceipts
      .filter((receipt) => isOfIssue(issue, run, receipt) && hasResults(receipt.outcome))
      .flatMap((receipt) => {
        // Turning `discovery` off holds back whole issues alone; named targets are settled either
        // way.
        if (issue.targetIds.length) return settledTargets(issue, source, run, receipt)
        const isSettled = discovery && settlesWhole(issue, source, run, receipt)
        return isSettled ? [settlement(issue, null, receipt.completedAt)] : []
      })
  })
}

function isOfIssue(issue: RoutineIssue, run: RoutineOccurrence, { stepId }: StepReceipt) {
  // An issue filed under 'run' has no step of its own, so the receipt that bears the routine's id
  // answers for it.
  return (
    stepId === (issue.stepId === 'run' ? issue.routineId : issue.stepId) &&
    routineOfStep(run, stepId) === issue.routineId
  )
}

function settlesWhole(
  issue: RoutineIssue,
  source: RoutineOccurrence,
  run: RoutineOccurrence,
  receipt: StepReceipt,
) {
  // A limited source asks for no more than its limits: if they were a and b, a receipt that
  // completed a, b and c covers it, and one that completed just a doesn't. In other cases the run
  // itself has to be whole.
  const coversSource =
    issue.stepId === 'run' && limitsOf(source).length
      ? limitsOf(source).every((id) => receipt.completedTargetIds.includes(id))
      : isWholeRun(run)
  return (
    coversSource &&
    receipt.verification?.status === 'verified' &&
    !routineNeedsAttention(receipt) &&
    !receipt.failedTargetIds.length &&
    isLater(receipt.completedAt, issue.lastSeenAt) &&
    isMadeGood(receipt, issue) &&
    provesFreshSourceRead(receipt, issue.problem?.sourceAccess, issue.lastSeenAt)
  )
}

function settledTargets(
  issue: RoutineIssue,
  source: RoutineOccurrence,
  run: RoutineOccurrence,
  receipt: StepReceipt,
) {
  if (!isSameCalendarRange(issue, source, receipt)) return []
  const completed = new Set(completedTargets(run, receipt))
  return issue.targetIds
    .filter((targetId) => {
      // Each target has its own last sighting, so one can be settled while another of the same
      // issue, which failed again later, stays open.
      const seenAt = lastSeenAt(issue, targetId)
      return (
        completed.has(targetId) &&
        isLater(targetObservedAt(receipt, targetId), seenAt) &&
        provesFreshSourceRead(receipt, sourceAccessOf(issue, targetId), seenAt)
      )
    })
    .map((targetId) => settlement(issue, targetId, targetObservedAt(receipt, targetId)))
}

/** The accounts of a calendar refresh have the same names whichever dates it read. */
function isSameCalendarRange(
  { routineId, stepId }: RoutineIssue,
  { stepReceipts }: RoutineOccurrence,
  { failedTargetIds, completedTargetIds }: StepReceipt,
) {
  const failed = stepReceipts.find((receipt) => receipt.stepId === stepId)?.failedTargetIds
  if (routineId !== 'calendar-refresh' || !failed) return true
  // Failed and completed targets are taken together, so a receipt in which some accounts failed
  // still shows its dates. Joining compares the ranges by content, as two arrays are never equal
  // by `===`.
  const range = calendarRangeOf([...failedTargetIds, ...completedTargetIds])
  return calendarRangeOf(failed).join() === range.join()
}

/** Whether a step has read the source anew that a failure was about. */
function provesFreshSourceRead(
  { verification, sourceObservations = [], captureReceipt, completedAt }: StepReceipt,
  access: SourceAccess | undefined,
  seenAt: string,
) {
  if (!access) return true
  // What a capture observed counts if the capture succeeded, and then without observations dated
  // after its own completion.
  const captured =
    captureReceipt?.outcome === 'succeeded'
      ? (captureReceipt.sourceObservations ?? []).filter(
          ({ observedAt }) => !isLater(observedAt, captureReceipt.completedAt),
        )
      : []
  // The reading has to lie between the failure and the end of the step. With a failure seen at
  // 08:00 and a receipt completed at 08:10, an observation of 08:05 is proof, while those of 07:55
  // and 08:15 aren't.
  return (
    verification?.status === 'verified' &&
    [...sourceObservations, ...captured].some(
      (observation) =>
        sourceAccessCovers(access, observation.access) &&
        isLater(observation.observedAt, seenAt) &&
        !isLater(observation.observedAt, completedAt),
    )
  )
}

function settlement(
  { workspaceId, id }: RoutineIssue,
  targetId: string | null,
  completedAt: string,
): IssueSettlement {
  return { workspaceId, issueId: id, targetId, completedAt }
}
