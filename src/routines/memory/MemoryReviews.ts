import type { RoutineDefinition } from '../../shared/records/routines.ts'
import type { OngoingRun } from '../executor/OngoingRun.ts'
import type { TurnEnd } from '../executor/TurnEnd.ts'

/** Judges chosen documents of the memory, each week and each month. */
export interface MemoryReviews {
  /**
   * Does the step of one routine and leaves its receipt in the run. Answers an end when the review has
   * to go on in a later turn.
   */
  review(ongoing: OngoingRun, routine: RoutineDefinition): Promise<TurnEnd | undefined>
}
