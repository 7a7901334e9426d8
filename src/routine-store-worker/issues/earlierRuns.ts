import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import { attemptsOfTargets } from '../../shared/routines/narrowIssueTargets.ts'
import { isActiveOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import { showRun } from '../../shared/routines/showRun.ts'
import { routineNeedsAttention } from '../../shared/routines/stepReceipts.ts'

/**
 * The runs that must be read to find a notice again. Between the first and the latest one, a run that
 * only repeats the failure adds nothing but its id, and there may be thousands in a year.
 */
export function namedRuns(
  issue: RoutineIssue,
  find: (id: string) => RoutineOccurrence | undefined,
) {
  const { occurrenceId, firstOccurrenceId = occurrenceId, targetRecovery = {} } = issue
  const ofTargets = Object.values(targetRecovery).flatMap(
    ({ occurrenceIds: [first = occurrenceId, ...others], sourceOccurrenceId }) => {
      const telling = others.filter((id) => {
        const run = find(id)
        return run && !onlyRepeats(run)
      })
      return [first, sourceOccurrenceId, ...telling]
    },
  )
  return [occurrenceId, firstOccurrenceId, ...ofTargets]
}

/** A notice with the runs that it named before and that were not read again. */
export function withEarlierRuns(issue: RoutineIssue, earlier: RoutineIssue | undefined) {
  const { targetIds, targetRecovery, targetFirstSeenAt } = issue
  if (!earlier?.targetRecovery || !targetRecovery || !targetIds.length) return issue
  const merged = Object.entries(targetRecovery).map(([target, recovery]) => {
    const known = earlier.targetRecovery![target]
    const isSame = earlier.targetFirstSeenAt?.[target] === targetFirstSeenAt?.[target]
    if (!known || !isSame) return [target, recovery] as const
    const occurrenceIds = [...new Set([...known.occurrenceIds, ...recovery.occurrenceIds])]
    const attempts = Math.max(known.attempts, recovery.attempts)
    return [target, { ...recovery, attempts, occurrenceIds }] as const
  })
  const told = { ...issue, targetRecovery: Object.fromEntries(merged) }
  return {
    ...told,
    automaticRetryAttempts: attemptsOfTargets(told, targetIds),
    occurrenceCount: new Set(merged.flatMap(([, { occurrenceIds }]) => occurrenceIds)).size,
  }
}

function onlyRepeats(run: RoutineOccurrence) {
  const { steps } = showRun(run)
  return (
    !isActiveOccurrence(run) &&
    !run.retry?.discovery &&
    steps.length > 0 &&
    steps.every(
      ({ receipt, completed }) =>
        routineNeedsAttention(receipt) && receipt.failedTargetIds.length > 0 && !completed.length,
    )
  )
}
