import { afterEach, expect, test, vi } from 'vitest'
import { clock } from './clock.ts'

afterEach(() => void vi.useRealTimers())

test('a callback comes once, also after months, and not when it was taken back', () => {
  vi.useFakeTimers()
  const day = 86_400_000
  const late = vi.fn()
  const cancelled = vi.fn()
  clock.after(60 * day, late)
  const cancel = clock.after(60 * day, cancelled)

  vi.advanceTimersByTime(59 * day)
  expect(late).not.toHaveBeenCalled()
  cancel()
  vi.advanceTimersByTime(60 * day)
  expect(late).toHaveBeenCalledOnce()
  expect(cancelled).not.toHaveBeenCalled()
})
