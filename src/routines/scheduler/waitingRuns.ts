import { compareDispatchOrder } from '../schedule/compareDispatchOrder.ts'
import type { Scheduling } from './Scheduling.ts'

/** The runs that wait for a turn, the first to go first. */
export async function waitingRuns({ workspaceId, clock, store, turns }: Scheduling) {
  const runs = await store.activeOccurrences(workspaceId)
  const now = clock.now()
  return runs
    .filter(({ state, occurrenceId }) => state !== 'running' && !turns.has(occurrenceId))
    .sort((one, other) => compareDispatchOrder(one, other, now))
}
