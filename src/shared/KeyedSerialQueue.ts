/** Runs the works of one key strictly one after the other; different keys run side by side. */
export class KeyedSerialQueue {
  #tails = new Map<string, Promise<void>>()

  run<T>(key: string, work: () => T | Promise<T>): Promise<T> {
    const previous = this.#tails.get(key) ?? Promise.resolve()
    const result = previous.then(work)
    const tail = result.then(ignore, ignore).then(() => {
      if (this.#tails.get(key) === tail) this.#tails.delete(key)
    })
    this.#tails.set(key, tail)
    return result
  }
}

function ignore() {
  // One failed work must not stop the works after it; its own caller still learns of the failure.
}
