/*
 * Gives the time of day, a steady time for measuring, and delays of any length, which are cut into
 * timers that Node.js can hold.
 */
import { runDetached } from '../../shared/node/runDetached.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'

/** Node.js runs a longer timer at once. */
const longestTimerMs = 2 ** 31 - 1

export const clock: SystemClock = {
  now: () => new Date(),
  monotonic: () => performance.now(),
  after(delayMs, callback) {
    let timer: NodeJS.Timeout
    const wait = (leftMs: number) => {
      const nextMs = Math.min(Math.max(leftMs, 0), longestTimerMs)
      timer = setTimeout(() => (leftMs > nextMs ? wait(leftMs - nextMs) : callback()), nextMs)
    }
    runDetached(() => wait(delayMs))
    // `timer` is read when the cancel is called, so it clears whichever part of a long delay is
    // running.
    return () => clearTimeout(timer)
  },
}
