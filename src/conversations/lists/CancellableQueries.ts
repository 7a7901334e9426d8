import { randomUUID } from 'node:crypto'
import { ProductError } from '../../shared/errors/ProductError.ts'

/** The queries of the window that it may no longer want, each under the id that it gave. */
export class CancellableQueries {
  #running = new Map<string, AbortController>()

  /** Takes the place of a query that still runs under the same id. */
  async runCancellableQuery<T>(
    operationId: string = randomUUID(),
    query: (signal: AbortSignal) => Promise<T>,
  ) {
    this.cancel(operationId)
    const controller = new AbortController()
    this.#running.set(operationId, controller)
    try {
      return await query(controller.signal)
    } finally {
      if (this.#running.get(operationId) === controller) this.#running.delete(operationId)
    }
  }

  /** Answers whether there was one to cancel. */
  cancel(operationId: string) {
    const controller = this.#running.get(operationId)
    controller?.abort(new ProductError('cancelled', 'Conversation query cancelled'))
    return controller !== undefined
  }
}
