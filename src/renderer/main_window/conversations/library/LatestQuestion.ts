/** Of several questions for the same, only the last one is still wanted. */
export class LatestQuestion {
  #current = new AbortController()

  /** The signal of a new question, which ends the one before. */
  ask() {
    this.cancel()
    this.#current = new AbortController()
    return this.#current.signal
  }

  cancel() {
    this.#current.abort()
  }
}
