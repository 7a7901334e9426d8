import { expect, test } from 'vitest'
import type { RunEvent } from '../shared/records/runs.ts'
import { RunEventQueue } from './RunEventQueue.ts'

const event = (sequence: number) => ({ sequence }) as RunEvent

test('a reader gets every event in order, and the last one of a full queue, too', async () => {
  const queue = new RunEventQueue(2)
  const first = queue.next()
  expect([0, 1, 2, 3].map((sequence) => queue.push(event(sequence)))).toEqual([
    true, // handed to the reader that waits
    true,
    true,
    false,
  ])
  queue.end(event(4))
  expect(queue.push(event(5))).toBe(true)

  const read = [(await first).value]
  for await (const next of queue) read.push(next)
  expect(read.map(({ sequence }) => sequence)).toEqual([0, 1, 2, 4])
})

test('a queue that its reader has left keeps nothing and never fills up', async () => {
  const queue = new RunEventQueue(1)
  queue.push(event(0))
  for await (const _ of queue) break
  expect([queue.push(event(1)), queue.push(event(2))]).toEqual([true, true])
  expect(await queue.next()).toEqual({ done: true, value: undefined })
})
