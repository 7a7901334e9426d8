/*
 * Rereads the run, marks its new turn in the store, and only then lists it among the turns under
 * way. Each refusal comes before that listing, so a false answer leaves the shared turns
 * untouched.
 */
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { beginDispatchTurn } from '../../shared/routines/dispatchTurns.ts'
import { isActiveOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import type { Scheduling } from './Scheduling.ts'
import type { Turn } from './Turn.ts'

/** Takes the run from the queue. Answers false when it has changed while it was being prepared. */
export async function beginTurn(scheduling: Scheduling, turn: Turn, besideUser: boolean) {
  const { store, clock, turns, metrics } = scheduling
  const { occurrenceId, workspaceId, dispatch } = turn.occurrence
  const stored = await store.occurrence(occurrenceId)
  // A run without a dispatch counts as turn 0. A higher number in the store means that another
  // turn has begun since.
  const isAsPrepared =
    stored !== null &&
    isActiveOccurrence(stored) &&
    (stored.dispatch?.turn ?? 0) === (dispatch?.turn ?? 0)
  if (!isAsPrepared || scheduling.mode !== 'working') return false

  const now = clock.now()
  let begun: RoutineOccurrence | null = null
  if (besideUser) {
    // Here the store decides by generation and turn, and null means it refused.
    begun = await store.admitActiveMaintenance({
      workspaceId,
      occurrenceId,
      generation: stored.generation ?? 0,
      turn: stored.dispatch?.turn ?? 0,
      at: now.toISOString(),
    })
  } else {
    begun = beginDispatchTurn(stored, now)
    await store.recordOccurrence(begun)
  }
  if (!begun) return false
  // From here on the turn holds the run as begun, not as prepared.
  turn.occurrence = begun
  turns.set(occurrenceId, turn)
  metrics?.dispatch(begun)
  return true
}
