import type { SystemActivity } from '../Desktop.ts'

const interval = 5_000
const sleptAtLeast = 10_000

/** Notices a sleep afterwards: the wall clock went on while the timer stood still. */
export const power: Pick<SystemActivity, 'onResume'> = {
  onResume(listener) {
    let expected = Date.now() + interval
    const timer = setInterval(() => {
      const late = Date.now() - expected
      expected = Date.now() + interval
      if (late >= sleptAtLeast) listener()
    }, interval)
    timer.unref()
    return () => clearInterval(timer)
  },
}
