/*
 * Drives the queue by hand through its two endings: the run ends, or the reader leaves.
 */
import { expect, test } from 'vitest'
import type { RunEvent } from '../shared/records/runs.ts'
import { RunEventQueue } from './RunEventQueue.ts'

const event = (sequence: number) => ({ sequence }) as RunEvent

test('a reader gets every event in order, and a full queue says so', async () => {
  const queue = new RunEventQueue(2)
  // Asking before anything is pushed makes event 0 bypass the buffer, so it takes events 1 and 2
  // to reach the limit of 2.
  const first = queue.next()
  const full = [0, 1, 2].map((sequence) => {
    queue.push(event(sequence))
    return queue.isFull
  })
  // The first one was handed to the reader that waited.
  expect(full).toEqual([false, false, true])
  // The limit is only reported, so event 3 still gets in, while event 4 comes after the end and is
  // dropped.
  queue.end(event(3))
  queue.push(event(4))

  const read = [(await first).value]
  for await (const next of queue) read.push(next)
  expect(read.map(({ sequence }) => sequence)).toEqual([0, 1, 2, 3])
})

test('a queue that its reader has left keeps nothing and never fills up', async () => {
  const queue = new RunEventQueue(1)
  queue.push(event(0))
  // `break` makes the loop call the queue's `return`, which empties and ends it.
  for await (const _ of queue) break
  queue.push(event(1))
  expect(queue.isFull).toBe(false)
  expect(await queue.next()).toEqual({ done: true, value: undefined })
})
