import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { compareDispatchOrder } from '../schedule/compareDispatchOrder.ts'
import type { Scheduling } from './Scheduling.ts'

/** Which of the active runs wait for a turn, the first to go first. */
export function waitingRuns(active: readonly RoutineOccurrence[], { clock, turns }: Scheduling) {
  const now = clock.now()
  return active
    .filter(({ state, occurrenceId }) => state !== 'running' && !turns.has(occurrenceId))
    .sort((one, other) => compareDispatchOrder(one, other, now))
}
