import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { type StopReason, TurnStopped } from '../RoutineExecution.ts'

/** A run while its turn lasts. */
export class Turn {
  /** As stored when the turn began. */
  occurrence: RoutineOccurrence
  /** Resolves when the next run may begin. Never fails. */
  ended: Promise<void> = Promise.resolve()
  #stop = new AbortController()
  #reason: StopReason | null = null
  #isOver = false

  constructor(occurrence: RoutineOccurrence) {
    this.occurrence = occurrence
  }

  get signal() {
    return this.#stop.signal
  }

  /** Why it has to end; null while it may go on. */
  get stopReason() {
    return this.#reason
  }

  /** Whether its work may still save or announce something. */
  get isCurrent() {
    return this.#reason === null && !this.#isOver
  }

  /** The first reason counts, unless the user stops it as well: then it isn't taken up again. */
  stop(reason: StopReason) {
    if (this.#reason === null || reason === 'user-cancelled') this.#reason = reason
    this.#stop.abort(new TurnStopped(reason))
  }

  end() {
    this.#isOver = true
  }
}
