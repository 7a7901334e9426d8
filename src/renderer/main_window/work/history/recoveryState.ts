import type { RoutineOccurrence } from '../../../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../../../shared/records/routineOverview.ts'
import type { StepReceipt } from '../../../../shared/records/routineProgress.ts'
import { isBeyondRecovery } from '../../../../shared/routines/automaticRetries.ts'
import { occurrenceTime } from '../../../../shared/routines/buildRoutineIssues.ts'
import {
  normalizeDecisionOnlyPartial,
  receiptsWithProblems,
  routineNeedsAttention,
  routineOfStep,
} from '../../../../shared/routines/stepReceipts.ts'
import type { RunOutcome } from '../../shell/routines/routineLabels.ts'

/** Whether the problems of a run still are the ones to act on, or what has become of them. */
export type RunRecoveryState = 'current' | 'superseded' | 'expired' | 'retired' | 'recovered'

/** The steps of a run that left something undone, each with its problem. */
export const problemReceipts = (run: RoutineOccurrence) =>
  receiptsWithProblems(run).filter(routineNeedsAttention)

/** The notice that a step of this very run has left. */
export const issueOfStep = (
  { occurrenceId }: RoutineOccurrence,
  { stepId }: Pick<StepReceipt, 'stepId'>,
  issues: RoutineIssue[],
) => issues.find((issue) => issue.occurrenceId === occurrenceId && issue.stepId === stepId)

/** @param issues Those of the present; undefined while they aren't known. */
export function receiptRecoveryState(
  run: RoutineOccurrence,
  stepId: string,
  issues: RoutineIssue[] | undefined,
): RunRecoveryState {
  if (!issues) return 'current'
  const routineId = routineOfStep(run, stepId)
  const receipt = receiptsWithProblems(run).find((one) => one.stepId === stepId)
  const failed = new Set(receipt?.failedTargetIds)
  const isFailed = (id: string) => failed.has(id)
  const ofStep = issues.filter((issue) => issue.routineId === routineId && issue.stepId === stepId)

  const hasExpired = ofStep.some(({ expiredTargetIds }) => expiredTargetIds?.some(isFailed))
  const isOpen = ofStep.some((issue) => !isBeyondRecovery(issue) && issue.targetIds.some(isFailed))
  if (hasExpired && !isOpen) return 'expired'

  const own = issueOfStep(run, { stepId }, issues)
  if (own) return endOf([own]) ?? 'current'
  const related = ofStep.filter(
    ({ targetIds }) => !failed.size || !targetIds.length || targetIds.some(isFailed),
  )
  if (!related.length) return 'recovered'
  const end = endOf(related)
  if (end) return end
  const time = Date.parse(occurrenceTime(run))
  return related.some(({ lastSeenAt }) => Date.parse(lastSeenAt) > time) ? 'superseded' : 'current'
}

/** Why none of these notices can be made up for any more, if that is so. */
function endOf(issues: RoutineIssue[]) {
  if (!issues.every(isBeyondRecovery)) return null
  return issues.some(({ recoveryState }) => recoveryState === 'expired') ? 'expired' : 'retired'
}

export function occurrenceRecoveryState(
  run: RoutineOccurrence,
  issues: RoutineIssue[] | undefined,
): RunRecoveryState {
  const states = problemReceipts(run).map(({ stepId }) => receiptRecoveryState(run, stepId, issues))
  if (!states.length || states.includes('current')) return 'current'
  return foremost(states)
}

/** Of several ends, the one that the user should hear of. */
export function foremost(states: RunRecoveryState[]) {
  const order = ['superseded', 'expired', 'retired'] as const
  return order.find((state) => states.includes(state)) ?? 'recovered'
}

/** What a list says of a run. */
export function shownOutcome(
  run: RoutineOccurrence,
  issues: RoutineIssue[] | undefined,
): RunOutcome {
  const recovery = occurrenceRecoveryState(run, issues)
  return recovery === 'current' ? normalizeDecisionOnlyPartial(run).state : recovery
}
