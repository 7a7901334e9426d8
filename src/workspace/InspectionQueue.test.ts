/*
 * Checks with fake timers that inspections run one by one with the newest value of each key, and
 * that stopping aborts the running one and drops the others. The callbacks write into arrays,
 * which are then compared.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { InspectionQueue } from './InspectionQueue.ts'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

test('each path is inspected once with its latest value, one after the other', async () => {
  const log: string[] = []
  const queue = new InspectionQueue<string>(
    async (key, value) => {
      log.push(`${key} ${value}`)
      await new Promise((resolve) => setTimeout(resolve, 100))
      // Comes in while the same key is being inspected, so it must get a run of its own.
      if (value === 'missing') queue.enqueue('a', 'again')
      log.push(`${key} done`)
      if (value === 'missing') throw new Error('unreadable')
    },
    (error) => log.push(String(error)),
  )
  queue.enqueue('a', 'present')
  queue.enqueue('b', 'present')
  queue.enqueue('a', 'missing')
  await vi.advanceTimersByTimeAsync(1000)
  expect(log).toEqual([])

  queue.start()
  await vi.advanceTimersByTimeAsync(49)
  expect(log).toEqual([])
  // Makes 500 ms in all; three rounds of 50 ms pause and 100 ms work need 450.
  await vi.advanceTimersByTimeAsync(451)
  expect(log).toEqual([
    'a missing',
    'a done',
    'Error: unreadable',
    'b present',
    'b done',
    'a again',
    'a done',
  ])
  await queue.stop()
})

test('stopping ends the work under way and forgets the rest', async () => {
  const inspected: string[] = []
  const failures: unknown[] = []
  const queue = new InspectionQueue<number>(
    async (key, _, signal) => {
      inspected.push(key)
      // Settles on abort alone, so stop() must raise the signal before it waits.
      await new Promise((_, reject) => signal.addEventListener('abort', reject))
    },
    (error) => failures.push(error),
  )
  queue.start()
  queue.enqueue('a', 1)
  queue.enqueue('b', 1)
  await vi.advanceTimersByTimeAsync(50)
  await queue.stop()
  queue.enqueue('c', 1)
  await vi.advanceTimersByTimeAsync(1000)
  expect({ inspected, failures, timers: vi.getTimerCount() }).toEqual({
    inspected: ['a'],
    failures: [],
    timers: 0,
  })
})
