/*
 * Drives both storage gates with a test clock and a store that fails on demand, so that waits of
 * minutes or years pass at once. The tests follow a failure from `invalidate` through the blocked
 * or recovering state to the check that ends it. They also cover what shortens or stops that path:
 * a user's request, damage, a hanging check and closing.
 */
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { TestClock } from '../../../test/support/TestClock.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { storageDelay } from '../../shared/recoveryDelays.ts'
import { RoutineStorageGates } from './RoutineStorageGates.ts'
import type { RoutineStoreClient } from './RoutineStoreClient.ts'
import { storageError } from './storeError.ts'

const minuteMs = 60_000
/**
 * Its code is neither `cancelled` nor `conflict`, so the gates take it for damage to the store.
 */
const damage = new ProductError('uncertain-outcome', 'Damaged.')

function makeGates() {
  const clock = new TestClock()
  const heard: string[] = []
  const store = { failure: undefined as unknown, restarts: 0 }
  // Looks at `store.failure` on every call, so a test can break or mend the store between two
  // checks.
  const answer = async () => {
    if (store.failure) throw store.failure
    return true
  }
  const client = {
    store: { preferencesInitialized: answer, preferences: answer, generation: answer },
    restart: async () => void store.restarts++,
  }
  const gates = new RoutineStorageGates({
    workspaceId: 'ws',
    clock,
    databasePath: join(tmpdir(), 'none.sqlite'),
    client: client as unknown as RoutineStoreClient,
    preferences: { read: async () => [] },
    changed: ({ revision, state, reason }) => heard.push(`${revision} ${state} ${reason}`),
  })
  return { clock, gates, heard, store }
}

test('the first waits differ by gate, the later ones grow', () => {
  const waits = [1, 2, 3, 4, 5, 6, 7].map((count) => storageDelay('ws:routine-storage', count))
  // From the fourth failure on the waits are whole minutes: 15 minutes are 900,000 ms, and growth
  // ends at 240 minutes, or 14,400,000 ms.
  const later = [15, 60, 240, 240].map((minutes) => minutes * minuteMs)
  expect(waits).toEqual([54_170, 272_256, 815_362, ...later])
})

test('a full disk blocks both gates until there is room and a check is due', async () => {
  const { clock, gates, heard, store } = makeGates()
  expect(await gates.execution.ensure()).toBe(true)
  store.failure = storageError('storage-full')
  gates.invalidate(store.failure)
  expect(gates.read()).toMatchObject({ state: 'blocked', reason: 'storage-full' })
  await expect(gates.execution.require()).rejects.toMatchObject({ code: 'ENOSPC' })

  // The storage gate's first wait is 54,170 ms, so a check is due after 120,000 ms. It restarts
  // the client, fails again and sets the next check 272,256 ms later, at 392,256 ms.
  await clock.advance(2 * minuteMs)
  expect(await gates.execution.ensure()).toBe(false)
  store.failure = undefined
  // There is room again, but no check is due yet. At 480,000 ms one is, and it makes the second
  // restart.
  expect(await gates.execution.ensure()).toBe(false)
  await clock.advance(6 * minuteMs)
  expect(await gates.execution.ensure()).toBe(true)
  expect(store.restarts).toBe(2)
  expect(gates.read()).toMatchObject({ state: 'ready', reason: null, nextCheckAt: null })
  // The shared revision is the sum of both gates' revisions. Each change raises one of them by 1,
  // so listeners must hear 1, 2, 3 and so on without a gap.
  const revisions = heard.map((status) => Number.parseInt(status, 10))
  expect(revisions).toEqual(revisions.map((_, index) => index + 1))
  expect(clock.waiting).toBe(0)
})

test('storage that failed while the clock was years ahead is checked once the clock is right', async () => {
  const { clock, gates } = makeGates()
  clock.set('2036-05-01T08:00:00Z')
  gates.storage.invalidate(storageError('storage-busy'))
  gates.execution.invalidate(storageError('storage-busy'))
  // The next check was planned for 2036. Comparing the times alone would keep the gates shut for
  // six years.
  clock.set('2030-05-01T08:00:00Z')
  expect(await gates.execution.ensure()).toBe(true)
})

test('room on the disk counts at once when the user asks; damage stops routines until the next opening', async () => {
  const { gates, store } = makeGates()
  await gates.execution.ensure()
  gates.invalidate(storageError('storage-full'))
  expect(await gates.recheck()).toMatchObject({ state: 'ready' })

  gates.invalidate(damage)
  expect(await gates.storage.ensure()).toBe(false)
  // The user's request reopens storage after damage, but execution isn't forced and stays blocked.
  expect(await gates.recheck()).toMatchObject({ state: 'blocked', reason: 'integrity' })
  expect(gates.storage.read().state).toBe('ready')
  await expect(gates.execution.require()).rejects.toThrow('needs integrity recovery')
  // One restart for each `recheck`; the plain `ensure` after the damage made none.
  expect(store.restarts).toBe(2)
})

test('work that was given up during a check is no damage', async () => {
  const { clock, gates } = makeGates()
  gates.prepareExecution = () => Promise.reject(new ProductError('cancelled', 'Stopped.'))
  expect(await gates.execution.ensure()).toBe(false)
  // The cancelled check counted as busy storage, which has a next check, while damage would have
  // none.
  gates.prepareExecution = undefined
  await clock.advance(2 * minuteMs)
  expect(await gates.execution.ensure()).toBe(true)
})

test('a check that hangs is given up, and one that is under way ends with the gates', async () => {
  const { clock, gates, store } = makeGates()
  // It looks at the disk, for which the clock does not wait.
  await gates.storage.ensure()
  gates.prepareExecution = () => new Promise(() => {})
  const check = gates.execution.ensure()
  // Joins the check that is under way instead of starting another.
  const shared = gates.execution.ensure()
  // One minute is the limit for a check, and this one would never end by itself.
  await clock.advance(minuteMs)
  expect(await Promise.all([check, shared])).toEqual([false, false])
  expect(gates.read()).toMatchObject({ state: 'recovering', reason: 'storage-unavailable' })

  await clock.advance(2 * minuteMs)
  const last = gates.execution.ensure()
  await clock.settled()
  gates.close()
  expect(await last).toBe(false)
  await expect(gates.execution.ensure()).rejects.toThrow('Routine storage has stopped.')
  // Storage stayed ready throughout, so reopening the execution gate never had to restart the
  // client.
  expect([clock.waiting, store.restarts]).toEqual([0, 0])
})
