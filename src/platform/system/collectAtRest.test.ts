/*
 * Checks that a large array without owners is collected at the first look, after 60 seconds of
 * fake time.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { collectAtRest } from './collectAtRest.ts'

test('a process at rest gives back what its work has left', async () => {
  // Only the interval is faked: the wait below takes a real second, in which the process is idle.
  vi.useFakeTimers({ toFake: ['setInterval'] })
  const left = new WeakRef(new Array(1_000_000).fill(0))
  collectAtRest()
  await wait(1000)
  vi.advanceTimersByTime(60_000)
  expect(left.deref()).toBeUndefined()
})
