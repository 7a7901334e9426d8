import type { SystemClock } from '../../shared/SystemClock.ts'

/** Since when routines could run at their times, and what kept them from it before. */
export interface Awake {
  since: Date
  began: 'startup' | 'resume'
}

/** Differences below it come from a clock that is being corrected. */
const shortestSleepMs = 10_000
const hourMs = 3_600_000

/**
 * Knows since when the application has been awake. A sleep shows in the clocks, whoever asks first
 * after it: the wall clock went on further than the monotonic one.
 */
export class AwakeTime {
  /** The times that come a second time, since the clock went back by more than an hour. */
  repeated: { since: Date; until: Date } | undefined
  #clock: SystemClock
  #began: Awake['began'] = 'startup'
  /** Both by the monotonic clock, which nobody can set. */
  #awakeSince: number
  #lastLook: number
  #difference: number

  constructor(clock: SystemClock) {
    this.#clock = clock
    this.#awakeSince = this.#lastLook = clock.monotonic()
    this.#difference = clock.now().getTime() - this.#lastLook
  }

  /** Ask in every pass: a sleep is taken to have ended when somebody last asked before it. */
  look(): Awake {
    const now = this.#clock.now().getTime()
    const monotonic = this.#clock.monotonic()
    const sleptMs = now - monotonic - this.#difference
    if (sleptMs >= shortestSleepMs) this.#wokeAt(this.#lastLook)
    if (sleptMs < -hourMs) this.repeated = { since: new Date(now), until: new Date(now - sleptMs) }
    this.#lastLook = monotonic
    this.#difference = now - monotonic
    return { since: new Date(now - (monotonic - this.#awakeSince)), began: this.#began }
  }

  /** The system says that it has just woken up; some have a monotonic clock that goes on asleep. */
  resumed() {
    this.look()
    this.#wokeAt(this.#clock.monotonic())
  }

  #wokeAt(monotonic: number) {
    this.#awakeSince = monotonic
    this.#began = 'resume'
  }
}
