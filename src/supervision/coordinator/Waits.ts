import type { SystemClock } from '../../shared/SystemClock.ts'

/** Somebody may have done something of which the store knows nothing. */
const longestMs = 5 * 60_000

/** Knows since when there was nothing to decide, and until when that can't change by itself. */
export class Waits {
  #clock: Pick<SystemClock, 'now'>
  #since = 0
  #until = 0

  constructor(clock: Pick<SystemClock, 'now'>) {
    this.#clock = clock
  }

  /** Everything is looked at anew. */
  begin() {
    this.#since = this.#clock.now().getTime()
    this.#until = this.#since + longestMs
  }

  /** Something is to be decided at that time, unless it has passed and was decided now. */
  endAt(time: string) {
    const end = Date.parse(time)
    if (end > this.#clock.now().getTime()) this.#until = Math.min(this.#until, end)
  }

  end() {
    this.#until = 0
  }

  /** A clock that was set back counts as an end. */
  get isLasting() {
    const now = this.#clock.now().getTime()
    return now >= this.#since && now < this.#until
  }
}
