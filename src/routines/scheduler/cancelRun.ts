import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { isActiveOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import type { Scheduling } from './Scheduling.ts'
import { tellOfRun } from './tellOfRun.ts'

/** Answers whether the run had a turn to stop, or one whose stop could not be saved yet. */
export async function stopTurnForUser({ turns, interruptions }: Scheduling, occurrenceId: string) {
  const turn = turns.get(occurrenceId)
  turn?.stop('user-cancelled')
  if (turn) return true
  if (!interruptions.holds(occurrenceId)) return false
  await interruptions.cancel(occurrenceId)
  return true
}

/** Ends a run that nobody works on. Answers whether there was anything to end. */
export async function cancelWaitingRun(
  { store, clock, announce }: Scheduling,
  occurrenceId: string,
) {
  const run = await store.occurrence(occurrenceId)
  // It may have ended while the user pressed: what it has left undone is still told and recovered.
  if (!run || !isActiveOccurrence(run)) return false
  const cancelled: RoutineOccurrence = {
    ...run,
    state: 'cancelled',
    completedAt: clock.now().toISOString(),
    attention: 'none',
    interruptionReason: 'user-cancelled',
    message: 'Cancelled before execution.',
  }
  await store.recordOccurrence(cancelled)
  tellOfRun(run, 'routine.interrupted', {
    outcome: 'cancelled',
    interruptionReason: 'user-cancelled',
  })
  announce(cancelled)
  return true
}
