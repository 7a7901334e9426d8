import type { RoutineProblem } from '../records/routineProgress.ts'

/** An AI program that is missing may be found again, and a run that was too long can go on. */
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
  return code === 'run-limit' && cause?.code === 'run-limit' && isOfAi
}
