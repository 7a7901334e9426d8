/*
 * Lets a stubbed cursor read fail with damage, a refusal and damage again, and expects the store
 * to try mending both times.
 */
import { SqliteError } from 'better-sqlite3'
import { expect, test } from 'vitest'
import { openRoutineStore } from '../../test/support/openRoutineStore.ts'
import { ProductError } from '../shared/errors/ProductError.ts'

test('damage is mended also after a request that was mended for, and then refused', async () => {
  const { store, operations } = await openRoutineStore()
  const damage = new SqliteError('database disk image is malformed', 'SQLITE_CORRUPT')
  const refusal = new ProductError('validation-failed', 'Invalid routine cursor.')
  // The first request takes two entries, its repeat after `REINDEX` meeting the refusal. The
  // second takes the last, and its repeat gets 7.
  const outcomes = [damage, refusal, damage]
  operations.readCursor = () => {
    const failure = outcomes.shift()
    if (failure) throw failure
    return 7
  }
  await expect(store.readCursor('workspace-1', 'mail')).rejects.toBe(refusal)
  expect(await store.readCursor('workspace-1', 'mail')).toBe(7)
})
