import type { RoutineProblem } from '../records/routineProgress.ts'
import type { RoutineId } from '../records/routines.ts'
import { sourceResourceOfRoutine } from './sourceResourceOfRoutine.ts'

/** Tells that the account chosen for a check was unavailable, or that it could not be verified. */
export function sourceUnavailableProblem(routineId: RoutineId, unavailable = true): RoutineProblem {
  const source = sourceResourceOfRoutine(routineId) === 'mail' ? 'email' : 'calendar'
  return {
    code: unavailable ? 'source-unavailable' : 'incomplete-coverage',
    summary: unavailable
      ? `The selected ${source} account was unavailable for this check.`
      : 'The email recovery target could not be verified.',
    resolution: 'Tavrin will retry the unfinished work automatically. Saved results are kept.',
    action: 'retry',
    automaticRetry: true,
  }
}
