/*
 * Runs the completion check against a store held in memory, where one account id has two copies
 * under different identity keys. Each copy covers another range, so the range of the target
 * decides which copy has to prove it.
 */
import { expect, test } from 'vitest'
import type { ReceiptClaim } from '../../supervision/completion/CompletionVerifier.ts'
import { calendarRefreshCheck } from './calendarRefreshCheck.ts'
import { calendarAccountTarget } from './calendarTarget.ts'

test('a refresh is proved by the newer copy of an account whose address became known', async () => {
  const copy = (identityKey: string, from: string, to: string, refreshedAt: string) => ({
    accountId: 'work',
    identityKey,
    events: [],
    lastAttemptAt: null,
    issue: null,
    coverage: [{ range: { from, to }, timezone: 'UTC', refreshedAt, complete: true }],
  })
  // The run starts at 08:00: the first copy is an hour too old, the second was read a minute into
  // the run.
  const accounts = {
    unknown: copy('unknown', '2026-03-11', '2026-03-12', '2026-03-11T07:00:00Z'),
    known: copy('known', '2026-03-08', '2026-03-15', '2026-03-11T08:01:00Z'),
  }
  const check = calendarRefreshCheck({ read: async () => ({ version: 1, accounts }) })
  // Without a requested profile the check cannot fall back on an earlier turn, so `refreshedAt`
  // alone decides.
  const verify = (from: string, to: string) => {
    const completedTargetIds = [calendarAccountTarget({ from, to }, 'work')]
    const receipt = { completedTargetIds, startedAt: '2026-03-11T08:00:00Z' }
    return check.verify({ receipt, occurrence: { requestedProfile: null } } as ReceiptClaim)
  }
  expect(await verify('2026-03-08', '2026-03-15')).toMatchObject({ status: 'verified' })
  // What was read before this run began is no proof of it.
  expect(await verify('2026-03-11', '2026-03-12')).toMatchObject({ status: 'needs-recovery' })
})
