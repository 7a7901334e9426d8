import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineHandlerKind } from '../../shared/records/routines.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { CompletionCheck } from '../../supervision/completion/CompletionVerifier.ts'
import type { RoutineHandler } from './RoutineHandler.ts'

/** All but those of the memory, which the executor does itself. Each has the name of its routine. */
export type HandledRoutine = Exclude<RoutineHandlerKind, 'memory-maintenance'>

/** What a subject brings for one routine. */
interface RoutineWork {
  handler: RoutineHandler
  /** Proves from the results themselves that it is done; else it is tried again. */
  check: CompletionCheck
  /** Whether a scheduled run has what only this subject knows of; `RoutineReadiness` asks for the rest. */
  isReady?(): Promise<boolean>
  /** The same for a first run that doesn't wait for the schedule. */
  isReadyForFirstRun?(profile: RunProfile | null): Promise<boolean>
  /** Names what has come in since it last ran, for the routines that also run then. */
  pendingEvidence?(): Promise<string | null>
}

/** What the routines of the open workspace do. One without its work is never run. */
export class RoutineHandlerRegistry {
  #works = new Map<RoutineHandlerKind, RoutineWork>()

  /** Answers the end, for `opening.onEnd`. */
  register(routine: HandledRoutine, work: RoutineWork) {
    this.#works.set(routine, work)
    return () => {
      if (this.#works.get(routine) === work) this.#works.delete(routine)
    }
  }

  has(kind: RoutineHandlerKind) {
    return this.#works.has(kind)
  }

  /** By the name of a routine, or of a step: the memory's routines have none. */
  work(name: string) {
    return this.#works.get(name as RoutineHandlerKind)
  }

  handler(kind: RoutineHandlerKind) {
    const work = this.#works.get(kind)
    if (work) return work.handler
    throw new ProductError('validation-failed', `Routine handler is not registered: ${kind}`)
  }
}
