import { setImmediate as eventLoopTurn } from 'node:timers/promises'
import type { SystemClock } from '../../src/shared/SystemClock.ts'

interface Timer {
  dueMs: number
  callback: () => void
}

/** A clock that only the test moves. */
export class TestClock implements SystemClock {
  #nowMs: number
  #monotonicMs = 0
  #timers: Timer[] = []

  /**
   * What `advance` waits for after each timer. By default what a callback starts without files or
   * processes; a test of a service waits here for the work that its timers start.
   */
  settled: () => Promise<unknown> = () => eventLoopTurn()

  constructor(start = '2030-05-01T08:00:00Z') {
    this.#nowMs = Date.parse(start)
  }

  now() {
    return new Date(this.#nowMs)
  }

  monotonic() {
    return this.#monotonicMs
  }

  after(delayMs: number, callback: () => void) {
    const timer = { dueMs: this.#monotonicMs + Math.max(delayMs, 0), callback }
    this.#timers.push(timer)
    return () => this.#remove(timer)
  }

  /** How many callbacks wait: none may be left when a service has ended. */
  get waiting() {
    return this.#timers.length
  }

  /** Time passes while the computer is on: timers come in order, each when the last has settled. */
  async advance(ms: number) {
    const endMs = this.#monotonicMs + ms
    await this.settled()
    for (let timer = this.#next(endMs); timer; timer = this.#next(endMs)) {
      this.#remove(timer)
      this.#pass(timer.dueMs - this.#monotonicMs)
      timer.callback()
      await this.settled()
    }
    this.#pass(endMs - this.#monotonicMs)
  }

  /** The computer sleeps: only the wall clock goes on, and no timer comes. */
  sleep(ms: number) {
    this.#nowMs += ms
  }

  /** Somebody sets the wall clock. */
  set(time: string) {
    this.#nowMs = Date.parse(time)
  }

  #next(endMs: number) {
    const due = this.#timers.filter(({ dueMs }) => dueMs <= endMs)
    return due.sort((one, other) => one.dueMs - other.dueMs)[0]
  }

  #pass(ms: number) {
    this.#monotonicMs += ms
    this.#nowMs += ms
  }

  #remove(timer: Timer) {
    this.#timers = this.#timers.filter((other) => other !== timer)
  }
}
