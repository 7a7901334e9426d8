/*
 * Checks the order in which KeyedSerialQueue runs its works, with short real waits between the
 * beginning and the end of each.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { KeyedSerialQueue } from './KeyedSerialQueue.ts'

test('works of one key follow each other, also after a failure; other keys do not wait', async () => {
  const queue = new KeyedSerialQueue()
  const steps: string[] = []
  const work = (name: string, failure?: Error) => async () => {
    steps.push(`${name} begins`)
    await wait(5)
    steps.push(`${name} ends`)
    if (failure) throw failure
    return name
  }
  const failure = new Error('first failed')

  const results = await Promise.allSettled([
    queue.run('a', work('first', failure)),
    queue.run('a', work('second')),
    queue.run('b', () => steps.push('other')),
  ])

  // The value 2 is what push returns, the new length of steps: 'other' is written second, right
  // after 'first begins', while the first work of key 'a' still waits.
  expect(results).toEqual([
    { status: 'rejected', reason: failure },
    { status: 'fulfilled', value: 'second' },
    { status: 'fulfilled', value: 2 },
  ])
  expect(steps).toEqual(['first begins', 'other', 'first ends', 'second begins', 'second ends'])
})
