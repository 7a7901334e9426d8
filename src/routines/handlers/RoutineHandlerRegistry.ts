import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineHandlerKind } from '../../shared/records/routines.ts'
import type { RoutineHandler } from './RoutineHandler.ts'

/** The handlers of the open workspace. A routine without one is never run. */
export class RoutineHandlerRegistry {
  #handlers = new Map<RoutineHandlerKind, RoutineHandler>()

  register(kind: RoutineHandlerKind, handler: RoutineHandler) {
    this.#handlers.set(kind, handler)
  }

  has(kind: RoutineHandlerKind) {
    return this.#handlers.has(kind)
  }

  handler(kind: RoutineHandlerKind) {
    const handler = this.#handlers.get(kind)
    if (handler) return handler
    throw new ProductError('validation-failed', `Routine handler is not registered: ${kind}`)
  }
}
