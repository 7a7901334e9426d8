import { AsyncLocalStorage } from 'node:async_hooks'
import { ProductError } from '../../shared/errors/ProductError.ts'

/** One turn of a run, from its beginning to its end. */
export interface ExecutionScope {
  /** By which the routine store tells the turn from others. */
  readonly token: string
  active: boolean
  /** Answers false once the run belongs to another turn. */
  isDispatchCurrent(): boolean
}

/** Knows the turn to which the present chain of work belongs, if any. */
export class ExecutionScopes {
  #scopes = new AsyncLocalStorage<ExecutionScope>()

  get present() {
    return this.#scopes.getStore()
  }

  async run<T>(work: () => Promise<T>, isDispatchCurrent = () => true) {
    const scope = { token: crypto.randomUUID(), active: true, isDispatchCurrent }
    try {
      return await this.#scopes.run(scope, work)
    } finally {
      scope.active = false
    }
  }

  /** Work outside of any turn may always go on. */
  isCurrent() {
    return isCurrent(this.present)
  }

  /** For something that a turn has made, `maker` is that turn: it may be used from outside. */
  assertCurrent(maker?: ExecutionScope) {
    if (this.isCurrent() && isCurrent(maker)) return
    throw new ProductError('cancelled', 'This routine execution has ended.')
  }
}

function isCurrent(scope: ExecutionScope | undefined) {
  return !scope || (scope.active && scope.isDispatchCurrent())
}
