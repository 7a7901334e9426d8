import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { requeueDispatch } from '../../shared/routines/dispatchTurns.ts'
import { liesTooFarAhead } from './liesTooFarAhead.ts'

/** A run that was queued by a clock far ahead is due now, instead of years later; others stay. */
export function correctQueueTime(occurrence: RoutineOccurrence, now: Date): RoutineOccurrence {
  const queuedAt = occurrence.dispatch?.queuedAt
  if (!queuedAt || !liesTooFarAhead(queuedAt, now)) return occurrence
  return { ...requeueDispatch(occurrence, now), scheduledFor: now.toISOString() }
}
