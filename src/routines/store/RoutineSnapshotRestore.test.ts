import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { openStoreClient } from '../../../test/support/openStoreClient.ts'
import { makeOccurrence } from '../../../test/support/routineRuns.ts'
import { RoutineSnapshotRestore } from './RoutineSnapshotRestore.ts'

const workspaceId = 'workspace-1'

async function openSnapshots() {
  const { store } = await openStoreClient()
  const outcomes: (string | undefined)[] = []
  const release = async (outcome?: string) => void outcomes.push(outcome)
  const snapshots = new RoutineSnapshotRestore(async () => ({ store, release }))
  await store.initializePreferences(workspaceId, [])
  const path = join(await makeTestFolder(), 'operations.sqlite')
  await snapshots.writeSnapshot(workspaceId, path)
  return { store, snapshots, path, outcomes }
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
