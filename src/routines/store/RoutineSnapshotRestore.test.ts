import { readdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import Database from 'better-sqlite3'
import { expect, onTestFinished, test } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { openStoreClient } from '../../../test/support/openStoreClient.ts'
import { makeOccurrence } from '../../../test/support/routineRuns.ts'
import { clock } from '../../platform/system/clock.ts'
import { RoutineSnapshotRestore } from './RoutineSnapshotRestore.ts'
import { RoutineStorageGates } from './RoutineStorageGates.ts'

const workspaceId = 'workspace-1'

async function openSnapshots() {
  const { client, store, path: databasePath } = await openStoreClient()
  const outcomes: (string | undefined)[] = []
  const release = async (outcome?: string) => void outcomes.push(outcome)
  const snapshots = new RoutineSnapshotRestore(async () => ({ store, databasePath, release }))
  await store.initializePreferences(workspaceId, [])
  const path = join(await makeTestFolder(), 'operations.sqlite')
  await snapshots.writeSnapshot(workspaceId, path)
  return { client, store, databasePath, snapshots, path, outcomes }
}

test('what is newer than the backup comes back when the restore is taken back', async () => {
  const { store, snapshots, path, outcomes } = await openSnapshots()
  await store.recordOccurrence(makeOccurrence())
  const restored = await snapshots.restoreSnapshot(workspaceId, path)
  expect(await store.activeOccurrences(workspaceId)).toEqual([])
  await restored.rollback()
  await restored.commit()
  const [run] = await store.activeOccurrences(workspaceId)
  expect(run?.generation).toBe(await store.generation(workspaceId))
  await store.recordOccurrence({ ...run!, state: 'running' })
  expect(outcomes).toEqual([undefined, 'rollback'])
})

test('a restore that the application did not live to end is taken back when it starts again', async () => {
  const { client, store, databasePath, snapshots, path } = await openSnapshots()
  await store.recordOccurrence(makeOccurrence())
  await snapshots.restoreSnapshot(workspaceId, path)
  await client.dispose()

  const next = await openStoreClient(databasePath)
  const gates = new RoutineStorageGates({
    ...{ workspaceId, clock, client: next.client, databasePath },
    preferences: { read: async () => [] },
    changed: () => {},
  })
  await gates.execution.require()
  const ids = (await next.store.activeOccurrences(workspaceId)).map((run) => run.occurrenceId)
  expect(ids).toEqual([makeOccurrence().occurrenceId])
  gates.close()
  expect(await readdir(dirname(databasePath))).not.toContainEqual(expect.stringContaining('before'))
})

test('a refused snapshot leaves everything as it was', async () => {
  const { store, snapshots, path, outcomes } = await openSnapshots()
  await store.recordOccurrence(makeOccurrence())
  const revision = await store.revision()
  await writeFile(path, 'x'.repeat(10_000))
  await expect(snapshots.restoreSnapshot(workspaceId, path)).rejects.toMatchObject({
    code: 'validation-failed',
  })
  expect(await store.revision()).toBe(revision)
  expect(outcomes).toEqual([undefined, 'rollback'])
})

test('a setting that is damaged beyond mending fails the backup; what can be done without does not', async () => {
  const { store, databasePath, snapshots, path } = await openSnapshots()
  await store.writeCursor(workspaceId, 'reviews', 1)
  const database = new Database(databasePath)
  onTestFinished(() => void database.close())
  const damage = (key: string) => {
    database.prepare(`UPDATE config SET payload = 'x' WHERE key = ?`).run(key)
    database.prepare(`UPDATE routine_record_committed SET record = '' WHERE id = ?`).run(key)
  }
  damage(`cursor:${workspaceId}:reviews`)
  await snapshots.writeSnapshot(workspaceId, path)
  const restored = await snapshots.restoreSnapshot(workspaceId, path)
  await restored.commit()
  expect(await store.readCursor(workspaceId, 'reviews')).toBe(0)

  damage(`preferences:${workspaceId}`)
  await expect(snapshots.writeSnapshot(workspaceId, path)).rejects.toThrow(
    'The settings of your routines are damaged',
  )
  await snapshots.restoreSnapshot(workspaceId, path)
  expect(await store.preferences(workspaceId)).toEqual([])
})
