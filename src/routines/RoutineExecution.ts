import { ProductError } from '../shared/errors/ProductError.ts'
import type { RoutineOccurrence } from '../shared/records/routineOccurrence.ts'
import type { RoutineProgressEvent } from '../shared/records/routineOverview.ts'
import type { InterruptionReason } from '../shared/records/routineProgress.ts'
import type { RoutineId } from '../shared/records/routines.ts'
import type { RunProfile } from '../shared/records/runProfiles.ts'

/** Why a turn ends before its work does. */
export type StopReason = InterruptionReason | 'timeout'

/** Thrown by whatever a stopped turn was waiting for. */
export class TurnStopped extends ProductError {
  readonly reason: StopReason

  constructor(reason: StopReason) {
    super('cancelled', 'This routine dispatch has ended.')
    this.reason = reason
  }
}

/** One turn of a run. */
export interface RoutineTurn {
  /** As stored: its dispatch already counts this turn. */
  occurrence: RoutineOccurrence
  /** Aborted with a `TurnStopped`. */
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
  /**
   * Answers the run as it leaves it in the store: ended, or active again when it goes on later. Once
   * the signal is aborted it has two seconds; then the turn is recorded as stopped without it.
   */
  run(turn: RoutineTurn): Promise<RoutineOccurrence>
  /** Tells how far runs have come; answers how to stop listening. */
  onProgress(listener: (event: RoutineProgressEvent) => void): () => void
}
