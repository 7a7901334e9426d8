/*
 * Checks that work handed to the queue runs with provider access and is never left lying.
 */
import { expect, test } from 'vitest'
import { assertProviderAccess, runProviderFree } from '../../shared/node/runProviderFree.ts'
import { WorkQueue } from './WorkQueue.ts'

test('a pass that a run without the AI asks for may start others that need it', async () => {
  let passes = 0
  const queue = new WorkQueue(async () => {
    assertProviderAccess()
    // Counted only after the access check has passed.
    passes += 1
  })
  runProviderFree(() => queue.requestPass())
  await queue.idle()
  expect(passes).toBe(1)
})

test('a request is done whenever it comes, also while the queue comes to rest', async () => {
  const queue = new WorkQueue(async () => {})
  for (let ticks = 0; ticks < 20; ticks++) {
    queue.requestPass()
    // Each await lets one microtask go by, so the request arrives 0 to 19 of them after the pass
    // was asked for.
    for (let tick = 0; tick < ticks; tick++) await null
    expect(await queue.request(async () => ticks)).toBe(ticks)
  }
})
