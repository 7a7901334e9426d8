/*
 * Runs backups and restores against a real store file and checks what the store holds afterwards.
 * `openSnapshots` makes a store with empty preferences and takes a backup at once, so whatever a
 * test records later is newer than that backup. A restore shows in the store immediately, but it
 * stays undecided until `commit` or `rollback`. Several tests leave it undecided, dispose the
 * client and open the file again, because the first check of new gates takes such a restore back.
 * The recorded lease outcomes show how each attempt ended.
 */
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import Database from 'better-sqlite3'
import { expect, onTestFinished, test } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { openStoreClient } from '../../../test/support/openStoreClient.ts'
import { makeOccurrence } from '../../../test/support/routineRuns.ts'
import { clock } from '../../platform/system/clock.ts'
import { BuiltInRoutines } from '../../shared/routines/BuiltInRoutines.ts'
import { RoutineSnapshotRestore } from './RoutineSnapshotRestore.ts'
import { RoutineStorageGates } from './RoutineStorageGates.ts'
import { stateBeforeRestore } from './takeBackRestore.ts'

const workspaceId = 'workspace-1'

async function openSnapshots() {
  const { client, store, path: databasePath } = await openStoreClient()
  const outcomes: (string | undefined)[] = []
  // A backup releases its lease without an outcome, which is why the expected lists start with
  // `undefined`: that entry comes from the backup made during set-up.
  const release = async (outcome?: string) => void outcomes.push(outcome)
  const snapshots = new RoutineSnapshotRestore(async () => ({ client, databasePath, release }))
  await store.initializePreferences(workspaceId, [])
  const path = join(await makeTestFolder(), 'operations.sqlite')
  await snapshots.writeSnapshot(workspaceId, path)
  return { client, store, databasePath, snapshots, path, outcomes }
}

function openGates({ client, path: databasePath }: Awaited<ReturnType<typeof openStoreClient>>) {
  const gates = new RoutineStorageGates({
    workspaceId,
    clock,
    client,
    databasePath,
    preferences: { read: async () => [] },
    changed: () => {},
  })
  onTestFinished(() => gates.close())
  return gates
}

test('what is newer than the backup comes back when the restore is taken back', async () => {
  const { store, snapshots, path, outcomes } = await openSnapshots()
  await store.recordOccurrence(makeOccurrence())
  const restored = await snapshots.restoreSnapshot(workspaceId, path)
  expect(await store.activeOccurrences(workspaceId)).toEqual([])
  await restored.rollback()
  // The restore is already settled here, so this does nothing. A second release would show as a
  // third entry in `outcomes`.
  await restored.commit()
  const [run] = await store.activeOccurrences(workspaceId)
  // A run that was brought back must carry the store's present generation; the write that follows
  // shows that the store still accepts it.
  expect(run?.generation).toBe(await store.generation(workspaceId))
  await store.recordOccurrence({ ...run!, state: 'running' })
  expect(outcomes).toEqual([undefined, 'rollback'])
})

test('a workspace goes on when the state from before can not be removed', async () => {
  const { databasePath, snapshots, path, outcomes } = await openSnapshots()
  const restored = await snapshots.restoreSnapshot(workspaceId, path)
  const before = stateBeforeRestore(databasePath)
  await rm(before)
  // With a folder where the kept file was, `commit` can't remove it. The lease then ends as
  // `failed` and not as `commit`.
  await mkdir(before)
  await expect(restored.commit()).rejects.toThrow()
  expect(outcomes).toEqual([undefined, 'failed'])
})

test('a restore that the application did not live to end is taken back when it starts again', async () => {
  const { client, store, databasePath, snapshots, path } = await openSnapshots()
  await store.recordOccurrence(makeOccurrence())
  await snapshots.restoreSnapshot(workspaceId, path)
  // Neither `commit` nor `rollback` was called, which is the state an application leaves when it
  // ends in the middle of a restore.
  await client.dispose()

  const next = await openStoreClient(databasePath)
  // Requiring execution requires storage first, and the first check of storage takes the
  // unfinished restore back before it reads anything else.
  await openGates(next).execution.require()
  const ids = (await next.store.activeOccurrences(workspaceId)).map((run) => run.occurrenceId)
  expect(ids).toEqual([makeOccurrence().occurrenceId])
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
  // An equal revision shows that nothing was written back either: after a refusal with a
  // `ProductError`, `putBack` is told that nothing has changed.
  expect(await store.revision()).toBe(revision)
  expect(outcomes).toEqual([undefined, 'rollback'])
})

test('a setting that is damaged beyond mending fails the backup; what can be done without does not', async () => {
  const { store, databasePath, snapshots, path } = await openSnapshots()
  await store.writeCursor(workspaceId, 'reviews', 1)
  const database = new Database(databasePath)
  onTestFinished(() => void database.close())
  // Spoils one key in both tables, over a second connection beside the store's own.
  const damage = (key: string) => {
    database.prepare(`UPDATE config SET payload = 'x' WHERE key = ?`).run(key)
    database.prepare(`UPDATE routine_record_committed SET record = '' WHERE id = ?`).run(key)
  }
  damage(`cursor:${workspaceId}:reviews`)
  await snapshots.writeSnapshot(workspaceId, path)
  const restored = await snapshots.restoreSnapshot(workspaceId, path)
  await restored.commit()
  // The cursor was 1 before it was damaged. It now reads as 0, so the loss of a cursor costs its
  // position but doesn't stop the backup.
  expect(await store.readCursor(workspaceId, 'reviews')).toBe(0)

  damage(`preferences:${workspaceId}`)
  await expect(snapshots.writeSnapshot(workspaceId, path)).rejects.toThrow(
    'The settings of your routines are damaged',
  )
  // The path still holds the earlier backup, since the refused one failed before `snapshot` could
  // write to it. That backup has the empty preferences from the set-up.
  await snapshots.restoreSnapshot(workspaceId, path)
  expect(await store.preferences(workspaceId)).toEqual([])
})

/** Nothing is left beside the file that it could be made from. */
async function overwrite(path: string, content: string) {
  const database = new Database(path)
  // Switching to this mode makes SQLite fold a write-ahead log into the file and delete it. That
  // needs the database to itself, so the tests dispose their client before they come here.
  database.pragma('journal_mode = DELETE')
  database.close()
  await writeFile(path, content)
}

test.each(['', 'x'.repeat(10_000)])(
  'a store that can not be read gives way to a backup, and comes back unless that is decided',
  async (content) => {
    const { client, store, databasePath, snapshots, path } = await openSnapshots()
    await store.recordOccurrence(makeOccurrence())
    await snapshots.writeSnapshot(workspaceId, path)
    await client.dispose()
    await overwrite(databasePath, content)
    const isDamaged = { code: 'uncertain-outcome' }

    const next = await openStoreClient(databasePath)
    await expect(openGates(next).execution.require()).rejects.toMatchObject(isDamaged)
    const release = async () => {}
    // The first `snapshots` holds the disposed client, so a new one is made around the client that
    // is open now.
    const again = new RoutineSnapshotRestore(async () => ({ ...next, databasePath, release }))
    const restored = await again.restoreSnapshot(workspaceId, path)
    // The occurrence from the backup is visible before anything is decided.
    expect(await next.store.activeOccurrences(workspaceId)).toHaveLength(1)
    await restored.rollback()
    await expect(next.store.revision()).rejects.toMatchObject(isDamaged)
    // Taking the restore back returns the unreadable file with its exact content, not an empty
    // store in its place.
    expect(await readFile(databasePath, 'utf8')).toBe(content)

    // This restore is left undecided. The client that opens the file next must undo it and find
    // the same damage as before.
    await again.restoreSnapshot(workspaceId, path)
    await next.client.dispose()
    const last = await openStoreClient(databasePath)
    await expect(openGates(last).execution.require()).rejects.toMatchObject(isDamaged)
    expect(await readFile(databasePath, 'utf8')).toBe(content)

    const final = new RoutineSnapshotRestore(async () => ({ ...last, databasePath, release }))
    // Once committed, the backup stays in use, and the unreadable file is kept beside it under a
    // name of its own.
    await (await final.restoreSnapshot(workspaceId, path)).commit()
    expect(await last.store.activeOccurrences(workspaceId)).toHaveLength(1)
    expect(await readFile(`${databasePath}-damaged`, 'utf8')).toBe(content)
  },
)

test('without a backup, a reset begins a new store in which no routine runs by itself', async () => {
  const { client, databasePath } = await openSnapshots()
  await client.dispose()
  await overwrite(databasePath, 'x'.repeat(10_000))
  const next = await openStoreClient(databasePath)
  const gates = openGates(next)
  expect(await gates.execution.ensure()).toBe(false)
  await gates.replaceUnreadable()
  // The combined status is `ready` only when both gates are. Damage would keep the execution gate
  // shut, so `replaceUnreadable` makes both gates forget it before it checks again.
  expect(gates.read()).toMatchObject({ state: 'ready', problem: null })
  const preferences = await next.store.preferences(workspaceId)
  expect(preferences).toHaveLength(BuiltInRoutines.length)
  expect(preferences.filter(({ enabled }) => enabled)).toEqual([])

  await next.store.recordOccurrence(makeOccurrence())
  // The store can be read now, so this second call returns early. Otherwise it would replace the
  // store and lose the occurrence.
  await gates.replaceUnreadable()
  expect(await next.store.activeOccurrences(workspaceId)).toHaveLength(1)
})
