/*
 * Checks with fake timers that CoalescedReader shares a read per key, fails it at the deadline and
 * limits how many run at once. Time moves only when a test advances it, so 8000 ms pass at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { CoalescedReader } from './CoalescedReader.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const tooSlow = 'Work could not be refreshed. Try again shortly.'

test('a slow read fails at its deadline and keeps its place until it ends', async () => {
  const reader = new CoalescedReader(8000)
  // Each start of the work puts its own resolve here, so end always finishes the latest start.
  let end = (_: string) => {}
  const work = vi.fn(() => new Promise<string>((resolve) => (end = resolve)))
  const first = [reader.read('a', work), reader.read('a', work)]
  // Both reads reject while the timers advance, before the loop below awaits them; without a
  // handler by then they would count as unhandled rejections.
  first.map((read) => read.catch(() => {}))
  await vi.advanceTimersByTimeAsync(8000)
  for (const read of first) await expect(read).rejects.toThrow(tooSlow)
  await expect(reader.read('a', work)).rejects.toThrow(tooSlow)
  expect(work).toHaveBeenCalledOnce()

  end('late')
  await vi.advanceTimersByTimeAsync(0)
  const next = reader.read('a', work)
  // The work starts in a microtask. Without this step end would still be the resolve of the first,
  // finished work.
  await vi.advanceTimersByTimeAsync(0)
  end('in time')
  expect(await next).toBe('in time')
  expect(vi.getTimerCount()).toBe(0)
})

test('takes no more than 64 different reads at once', async () => {
  const reader = new CoalescedReader(8000)
  const wait = () => new Promise<number>((resolve) => setTimeout(resolve, 100, 1))
  const reads = Array.from({ length: 64 }, (_, index) => reader.read(`${index}`, wait))
  await expect(reader.read('other', wait)).rejects.toThrow(tooSlow)
  const shared = reader.read('63', wait)
  await vi.advanceTimersByTimeAsync(100)
  expect(await Promise.all([...reads, shared])).toHaveLength(65)
  expect(await Promise.all([reader.read('other', async () => 2)])).toEqual([2])
})
