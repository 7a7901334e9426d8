import { setImmediate } from 'node:timers/promises'

/** The longest time for which the application may leave its user without an answer. */
const longestTurnMs = 1

/** Lets others work in between: `if (work.isPauseDue) await work.pause()` stands before each small step. */
export class LongWork {
  #turnBegan = performance.now()

  get isPauseDue() {
    return performance.now() - this.#turnBegan > longestTurnMs
  }

  async pause() {
    await setImmediate()
    this.#turnBegan = performance.now()
  }
}
