import { expect, test } from 'vitest'
import { assertProviderAccess, runProviderFree } from '../../shared/node/runProviderFree.ts'
import { WorkQueue } from './WorkQueue.ts'

test('a pass that a run without the AI asks for may start others that need it', async () => {
  let passes = 0
  const queue = new WorkQueue(async () => {
    assertProviderAccess()
    passes += 1
  })
  runProviderFree(() => queue.requestPass())
  await queue.idle()
  expect(passes).toBe(1)
})
