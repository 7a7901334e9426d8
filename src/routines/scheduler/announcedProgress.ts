/*
 * Builds the progress event for a run from its stored record alone, whether it waits or has ended.
 */
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineProgressEvent } from '../../shared/records/routineOverview.ts'
import { isActiveOccurrence } from '../../shared/routines/occurrenceAdmission.ts'

/** Tells where a run stands that nobody works on any more. */
export function announcedProgress(run: RoutineOccurrence): RoutineProgressEvent {
  const { occurrenceId, routineIds, state, message, progress, stepReceipts } = run
  const steps = stepReceipts.length
  const event = { occurrenceId, routineIds, message: message.slice(0, 500) }
  // A waiting run shows the progress saved with it, or 0 of 0 at 'Routine' if there is none.
  if (isActiveOccurrence(run)) {
    const { completed = 0, total = 0, currentStep = 'Routine', work } = progress ?? {}
    return { ...event, phase: 'queued', completed, total, currentStep, ...(work && { work }) }
  }
  // States other than these two are reported as completed. A run that failed after 3 receipts
  // gives the phase 'failed', 3 of 3, with 'failed' as its step.
  const phase = state === 'cancelled' || state === 'failed' ? state : 'completed'
  const currentStep = state === 'completed' ? 'Complete' : state
  return { ...event, phase, completed: steps, total: steps, currentStep }
}
