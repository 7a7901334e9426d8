import type { RoutineOccurrence } from '../shared/records/routineOccurrence.ts'
import type { RoutineProgressEvent } from '../shared/records/routineOverview.ts'
import type { InterruptionReason } from '../shared/records/routineProgress.ts'
import type { RoutineId } from '../shared/records/routines.ts'
import type { RunProfile } from '../shared/records/runProfiles.ts'

/** One turn of a run. */
export interface RoutineTurn {
  /** As stored: its dispatch already counts this turn. */
  occurrence: RoutineOccurrence
  /** Aborted with an `InterruptionReason`, or with an error when the turn's time is over. */
  signal: AbortSignal
  /** Whether other work should go first. To be asked between two pieces of work. */
  yieldRequested(): Promise<boolean>
  /** False once the turn has ended or is being stopped: it must not save or announce anything more. */
  isCurrent(): boolean
  /** The AI for which the turn got a place; missing when it needs none. */
  admittedProfile?: RunProfile
}

/** Does the work of routines, one turn of a run at a time. */
export interface RoutineExecution {
  /** Whether the routine's work exists in this version of Tavrin. Without it, no run is ever made. */
  handles(routineId: RoutineId): boolean
  /** Answers the run as it leaves it in the store: ended, or active again when it goes on later. */
  run(turn: RoutineTurn): Promise<RoutineOccurrence>
  /** Stops the run's turn and forgets it, also when its work doesn't listen. */
  cancel(occurrenceId: string, reason: InterruptionReason): void
  /** Tells how far runs have come; answers how to stop listening. */
  onProgress(listener: (event: RoutineProgressEvent) => void): () => void
}
