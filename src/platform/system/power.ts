/*
 * Tells listeners that the computer has slept, using one interval timer for them all: the first
 * listener starts it, and removing the last clears it.
 */
import type { SystemActivity } from '../Desktop.ts'

const interval = 5_000
const sleptAtLeast = 10_000

const listeners = new Set<() => void>()
let timer: NodeJS.Timeout | undefined

/** Notices a sleep afterwards: the wall clock went on while the timer stood still. */
export const power: Pick<SystemActivity, 'onResume'> = {
  onResume(listener) {
    // A wrapper for each call lets the same function be added twice and removed one at a time.
    const hear = () => listener()
    listeners.add(hear)
    timer ??= watchClock()
    return () => {
      listeners.delete(hear)
      if (listeners.size) return
      clearInterval(timer)
      timer = undefined
    }
  },
}

function watchClock() {
  let expected = Date.now() + interval
  return setInterval(() => {
    const late = Date.now() - expected
    // Counting anew from now keeps one sleep from being reported again: after an hour this tick is
    // 3,600,000 ms late, the next about 0.
    expected = Date.now() + interval
    if (late >= sleptAtLeast) for (const hear of listeners) hear()
  }, interval).unref()
}
