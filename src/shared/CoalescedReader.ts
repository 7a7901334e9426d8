import { ProductError } from './errors/ProductError.ts'

const maximumReads = 64

/** A shared read took too long, or too many are under way. */
export class WorkRefreshError extends ProductError {
  constructor() {
    super('internal', 'Work could not be refreshed. Try again shortly.')
  }
}

/** Lets callers that ask for the same thing at the same time share one read. */
export class CoalescedReader {
  #deadline: number
  #reads = new Map<string, Promise<unknown>>()

  constructor(deadlineMs: number) {
    this.#deadline = deadlineMs
  }

  /**
   * A read past the deadline fails for everybody who waits, but keeps its place until the work has
   * really ended: those who ask again meanwhile must not start more of the same slow work.
   */
  read<T>(key: string, work: () => Promise<T>): Promise<T> {
    const shared = this.#reads.get(key)
    if (shared) return shared as Promise<T>
    if (this.#reads.size >= maximumReads) return Promise.reject(new WorkRefreshError())

    const read = new Promise<T>((resolve, reject) => {
      const timer = setTimeout(() => reject(new WorkRefreshError()), this.#deadline)
      Promise.resolve()
        .then(work)
        // Before the callers hear of it: whoever reads again at once wants what is new.
        .finally(() => {
          clearTimeout(timer)
          this.#reads.delete(key)
        })
        .then(resolve, reject)
    })
    this.#reads.set(key, read)
    return read
  }
}
