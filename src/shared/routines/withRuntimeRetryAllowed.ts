import type { RoutineProblem } from '../records/routineProgress.ts'

/**
 * An AI program that is missing may be found again, a run that was too long can go on, and a spent
 * allowance is followed by a new one.
 */
export function withRuntimeRetryAllowed(problem: RoutineProblem): RoutineProblem {
  if (problem.automaticRetry !== false || !isRuntimeFailure(problem)) return problem
  const { automaticRetryTargetIds, ...rest } = problem
  return {
    ...rest,
    automaticRetry: true,
    ...(automaticRetryTargetIds?.length && { automaticRetryTargetIds }),
  }
}

/** Whether the AI's own program stood in the way, rather than the work or a source. */
export function isRuntimeFailure({ code, cause, sourceAccess }: RoutineProblem) {
  if (code === 'ai-unavailable') {
    return cause?.stage === 'runtime' && cause.code === 'not-found' && !sourceAccess
  }
  const isOfAi = cause?.stage === 'runtime' || cause?.stage === 'classification'
  const isLimit = cause?.code === 'run-limit' || (cause?.code === 'rate-limit' && !sourceAccess)
  return code === 'run-limit' && isLimit && isOfAi
}
