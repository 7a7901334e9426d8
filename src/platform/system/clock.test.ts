/*
 * Checks the clock's delays under fake time, with one longer than a single Node.js timer can hold,
 * and then with real timers that a callback does not inherit the async context of its caller.
 */
import { AsyncLocalStorage } from 'node:async_hooks'
import { afterEach, expect, test, vi } from 'vitest'
import { clock } from './clock.ts'

afterEach(() => void vi.useRealTimers())

test('a callback comes once, also after months, and not when it was taken back', () => {
  vi.useFakeTimers()
  const day = 86_400_000
  const late = vi.fn()
  const cancelled = vi.fn()
  // 60 days are 5,184,000,000 ms, which takes three timers: two of 2,147,483,647 ms and one of
  // 889,032,706 ms.
  clock.after(60 * day, late)
  const cancel = clock.after(60 * day, cancelled)

  vi.advanceTimersByTime(59 * day)
  expect(late).not.toHaveBeenCalled()
  // By day 59 the third timer is running, so cancelling must reach that one and not the first.
  cancel()
  vi.advanceTimersByTime(60 * day)
  expect(late).toHaveBeenCalledOnce()
  expect(cancelled).not.toHaveBeenCalled()
})

test('a timer is no part of the work that has started it', async () => {
  const work = new AsyncLocalStorage<true>()
  const seen = await work.run(
    true,
    () => new Promise((resolve) => clock.after(0, () => resolve(work.getStore()))),
  )
  expect(seen).toBeUndefined()
})
