/*
 * Builds the result of a turn that ended in an error. Targets settled earlier keep their outcome
 * and time, while the open ones get the problem made from the error and the present time. Both
 * sets of problems decide what may be retried, and one problem is chosen to speak for the whole
 * turn.
 */
import type {
  RoutineHandlerRequest,
  RoutineHandlerResult,
} from '../../routines/handlers/RoutineHandler.ts'
import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import { allowsAutomaticRetry } from '../../shared/routines/allowsAutomaticRetry.ts'
import { routineProblem } from '../../shared/routines/routineProblem.ts'
import { isOfStorage, withRetryTargets } from './refreshProblems.ts'
import type { RefreshTargets } from './refreshTargets.ts'
import { idsOf, observationTimes, problemEntry } from './targetOutcomes.ts'

const routineId = 'calendar-refresh'

/** The refresh could not even begin, or has come to no end. */
export function failedTurn(
  { continuation, runProfile }: RoutineHandlerRequest,
  { range, targetIds, accountTargets, settled }: RefreshTargets,
  { error, now }: { error: unknown; now: Date },
): RoutineHandlerResult {
  const { providerId } = runProfile
  const found = routineProblem(routineId, error, { retryable: true, providerId })
  const isTimeout = error instanceof RoutineStageError && error.failureCode === 'timeout'
  const summary = 'Calendar Refresh account discovery timed out'
  const problem = isTimeout ? { ...found, summary } : found
  // As long as no account targets are known, the two dates of the range serve as the failed
  // targets: 2026-03-08 to 2026-03-15 yields these two ids, not the days between.
  const open = accountTargets.length > 0 ? targetIds : [range.from, range.to]
  const earlier = settled.flatMap((outcome) => (outcome.problem ? [problemEntry(outcome)] : []))
  const problems = [...earlier, ...open.map((targetId) => [targetId, problem] as const)]
  const completed = idsOf(settled, 'completed')
  const needsUser = earlier.map(([, own]) => own).find((own) => !allowsAutomaticRetry(own))
  // A storage problem goes first. Otherwise an earlier problem that cannot be retried
  // automatically outranks the new one, so that the user hears of what waits for them.
  const main = isOfStorage(problem) ? problem : (needsUser ?? problem)
  const observedAt = now.toISOString()
  // Accounts completed in earlier turns still count, so an error now makes the outcome `partial`,
  // not `failed`.
  return {
    outcome: completed.length > 0 ? 'partial' : 'failed',
    summary: `${main.summary}. Check the run details, then retry.`,
    counts: continuation?.counts ?? {},
    sourceObservations: continuation?.sourceObservations ?? [],
    completedTargetIds: completed,
    failedTargetIds: problems.map(([targetId]) => targetId),
    targetProblems: Object.fromEntries(problems),
    targetObservedAt: {
      ...observationTimes(settled),
      ...Object.fromEntries(open.map((targetId) => [targetId, observedAt])),
    },
    outputReferences: ['calendar'],
    problem: withRetryTargets(main, problems),
  }
}
