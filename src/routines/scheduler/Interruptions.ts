import { randomUUID } from 'node:crypto'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import type { DispatchInterruption } from '../../shared/node/routineStore/dispatchInterruption.ts'
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import { isStorageFailure } from './Faults.ts'

interface Needs {
  clock: SystemClock
  store: Pick<RoutineStore, 'interruptDispatch' | 'occurrence'>
  /** A run that was stopped is stored as it stands now. */
  saved(run: RoutineOccurrence): void
}

const patienceMs = 2000

/**
 * Records in the store how turns were stopped. Until that has happened, a run is held: neither a
 * next turn nor its recovery could know what the stopped turn had done.
 */
export class Interruptions {
  #needs: Needs
  #waiting = new Map<string, DispatchInterruption>()
  #writes = new KeyedSerialQueue()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  holds(occurrenceId: string) {
    return this.#waiting.has(occurrenceId)
  }

  /** Answers the run as it is stored then. */
  async save(interruption: DispatchInterruption): Promise<RoutineOccurrence | null> {
    const { occurrenceId } = interruption
    // What the user has stopped is not taken up again, whatever else stops it.
    if (this.#waiting.get(occurrenceId)?.reason !== 'user-cancelled') {
      this.#waiting.set(occurrenceId, interruption)
    }
    return this.#write(occurrenceId)
  }

  /** The user stops a run whose last turn couldn't be recorded yet. */
  async cancel(occurrenceId: string) {
    const { failures: _, ...interruption } = this.#waiting.get(occurrenceId)!
    const fenceToken = randomUUID()
    // It is held until that is saved, now or later.
    await this.save({ ...interruption, reason: 'user-cancelled', fenceToken }).catch(() => {})
  }

  /** Tries once more to save what the store could not take before. */
  async saveWaiting() {
    await Promise.allSettled([...this.#waiting.keys()].map((id) => this.#write(id)))
  }

  /** Waits only so long: the write goes on when the store is slow. */
  async #write(occurrenceId: string) {
    const written = this.#writes.run(occurrenceId, () => this.#writeLatest(occurrenceId))
    let stopWaiting = () => {}
    const tired = new Promise<never>((_, reject) => {
      const message = 'Routine recovery is waiting for its saved checkpoint.'
      stopWaiting = this.#needs.clock.after(patienceMs, () =>
        reject(new ProductError('conflict', message)),
      )
    })
    try {
      return await Promise.race([written, tired])
    } finally {
      stopWaiting()
    }
  }

  /** Another stop may come while one is being written. */
  async #writeLatest(occurrenceId: string) {
    const { store, saved } = this.#needs
    let interruption = this.#waiting.get(occurrenceId)
    // A pass may have tried to save the same stop, and then it is told already.
    const isTold = !interruption
    while (interruption) {
      try {
        await store.interruptDispatch(interruption)
      } catch (failure) {
        // What the store refuses will never be taken: the run is then settled like one cut off.
        if (!isStorageFailure(failure)) this.#forget(interruption)
        throw failure
      }
      this.#forget(interruption)
      interruption = this.#waiting.get(occurrenceId)
    }
    const run = await store.occurrence(occurrenceId)
    if (run && !isTold) saved(run)
    return run
  }

  #forget(interruption: DispatchInterruption) {
    const { occurrenceId } = interruption
    if (this.#waiting.get(occurrenceId) === interruption) this.#waiting.delete(occurrenceId)
  }
}
