/*
 * Checks that the ban on provider access belongs to the asynchronous context of the work, not to
 * the moment at which a check runs.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import {
  assertProviderAccess,
  RoutineProviderRequired,
  runProviderFree,
} from './runProviderFree.ts'

test('provider access is refused through every await of provider-free work, and only there', async () => {
  // Its continuation is registered outside the ban, so it keeps that context.
  const outside = wait(5).then(assertProviderAccess)
  const inside = runProviderFree(async () => {
    await wait(1)
    await new Promise<void>((resolve) => setTimeout(resolve, 1))
    assertProviderAccess()
  })

  await expect(inside).rejects.toThrow(RoutineProviderRequired)
  await expect(outside).resolves.toBeUndefined()
  expect(runProviderFree(() => 'done')).toBe('done')
})
