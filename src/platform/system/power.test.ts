/*
 * Checks with fake timers that a jump of the clock is reported a single time, and no longer after
 * removal.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { power } from './power.ts'

afterEach(() => void vi.useRealTimers())

test('a sleep is noticed once, after waking, until the listener is taken back', () => {
  vi.useFakeTimers()
  const resumed = vi.fn()
  const remove = power.onResume(resumed)
  vi.advanceTimersByTime(60_000)
  expect(resumed).not.toHaveBeenCalled()

  // This moves the clock without running timers, as a sleep does; the next tick finds itself about
  // an hour late.
  const sleep = () => vi.setSystemTime(Date.now() + 3_600_000)
  sleep()
  vi.advanceTimersByTime(60_000)
  expect(resumed).toHaveBeenCalledOnce()

  remove()
  sleep()
  vi.advanceTimersByTime(60_000)
  expect(resumed).toHaveBeenCalledOnce()
})
