import { ProductError } from '../errors/ProductError.ts'
import type { RoutineOccurrence } from '../records/routineOccurrence.ts'
import {
  isLocalOnlyContinuation,
  localContinuationBudgetMs,
  type RoutineDefinition,
} from '../records/routines.ts'

/** The longest that memory maintenance may run beside the user, who should hardly notice it. */
export const activeMaintenanceBudgetMs = 7 * 60_000

/** How long one turn of a run may take. */
export function executionBudgetMs(
  occurrence: Pick<RoutineOccurrence, 'routineIds' | 'dispatch'>,
  definitions: readonly RoutineDefinition[],
) {
  let budget = 0
  for (const routineId of new Set(occurrence.routineIds)) {
    const definition = definitions.find(({ id }) => id === routineId)
    if (!definition) {
      throw new ProductError('validation-failed', 'Routine execution budget is unavailable.')
    }
    budget += definition.budgets.maximumDurationMinutes * 60_000
  }
  if (isLocalOnlyContinuation(occurrence)) return Math.min(budget, localContinuationBudgetMs)
  if (occurrence.dispatch?.maintenance) return Math.min(budget, activeMaintenanceBudgetMs)
  return budget
}
