/** Lets only so many commands run at the same time, in the order in which they came. */
export class CommandSlots {
  #active = 0
  #waiting: (() => void)[] = []

  /** Resolves when there is a slot, which the caller has to give back; fails as soon as the signal does. */
  async take(maximum: number, signal: AbortSignal) {
    signal.throwIfAborted()
    if (this.#active < maximum) {
      this.#active++
      return
    }
    await new Promise<void>((resolve, reject) => {
      const giveUp = () => {
        this.#waiting = this.#waiting.filter((waiting) => waiting !== begin)
        reject(signal.reason)
      }
      const begin = () => {
        signal.removeEventListener('abort', giveUp)
        resolve()
      }
      signal.addEventListener('abort', giveUp, { once: true })
      this.#waiting.push(begin)
    })
  }

  giveBack() {
    const next = this.#waiting.shift()
    if (next) next()
    else this.#active--
  }
}
