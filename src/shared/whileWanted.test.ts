/*
 * Checks that `whileWanted` removes its listener whether the work succeeds or fails.
 */
import { getEventListeners } from 'node:events'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { whileWanted } from './whileWanted.ts'

test('a signal that lives for weeks keeps nothing of a work that has ended', async () => {
  const { signal } = new AbortController()
  await whileWanted(Promise.resolve(), signal)
  await expect(whileWanted(Promise.reject(new Error('failed')), signal)).rejects.toThrow('failed')
  // The listener goes in a `finally` that runs after the caller has its result, so the count waits
  // a turn.
  await nextTurn()
  expect(getEventListeners(signal, 'abort')).toEqual([])
})
