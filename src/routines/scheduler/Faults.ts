import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError, RecoveryBookkeepingError } from '../../shared/errors/ProductError.ts'
import { WorkspaceSaveError } from '../../shared/errors/storageErrors.ts'
import type { DiagnosticEvent } from '../../shared/records/diagnosticEvents.ts'

const mostSubjects = 128

/** Keeps what is wrong with one run, notice or step from stopping all the others. */
export class Faults {
  /** What was recorded last of each subject, which otherwise would come again with every pass. */
  #recorded = new Map<string, string>()

  /**
   * Does one of several things. When it fails, that is recorded and the answer is `undefined`. Fails
   * only when nothing at all can be saved, so that going on would be no use.
   */
  async apart<Result>(
    subject: string,
    work: () => Promise<Result>,
    event: DiagnosticEvent = 'routine.failed',
  ): Promise<Result | undefined> {
    try {
      const result = await work()
      this.#recorded.delete(subject)
      return result
    } catch (failure) {
      if (isStorageFailure(failure)) throw failure
      if (!isOvertaken(failure)) this.#record(subject, failure, event)
      return undefined
    }
  }

  #record(subject: string, failure: unknown, event: DiagnosticEvent) {
    const text = String(failure)
    if (this.#recorded.get(subject) === text) return
    this.#recorded.delete(subject)
    this.#recorded.set(subject, text)
    if (this.#recorded.size > mostSubjects) {
      this.#recorded.delete(this.#recorded.keys().next().value!)
    }
    diagnostics.capture(event, failure)
  }
}

/** Whether the store can't save anything now. */
export function isStorageFailure(failure: unknown) {
  return (
    failure instanceof WorkspaceSaveError ||
    (failure instanceof ProductError && failure.detail.routineStorageScope !== undefined)
  )
}

/** Somebody has stopped or changed it meanwhile, which is no fault. */
function isOvertaken(failure: unknown) {
  return (
    failure instanceof ProductError &&
    (failure.code === 'cancelled' || failure.code === 'conflict') &&
    !(failure instanceof RecoveryBookkeepingError)
  )
}
