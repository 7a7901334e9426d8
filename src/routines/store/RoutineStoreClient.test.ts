/*
 * Tests the store client against real files, with a crash, a lock held by another connection, a
 * full disk and a file that is no database. They separate failures that pass by themselves from
 * those that make the store unavailable. After a crash the client comes back without help, and a
 * busy lock needs only a new attempt. A file that can't be read as a database stays refused until
 * `restart`. What was confirmed before a failure must still be there afterwards.
 */
import { readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { canMount, mountUntilTestEnds } from '../../../test/support/mounts.ts'
import { openStoreClient } from '../../../test/support/openStoreClient.ts'
import { makeOccurrence } from '../../../test/support/routineRuns.ts'
import { makeWork } from '../../../test/support/supervisedWork.ts'
import { clock } from '../../platform/system/clock.ts'
import { RoutineStorageGates } from './RoutineStorageGates.ts'

const workspaceId = 'workspace-1'

test('what was saved outlives a crash, and readers hear of each new revision once', async () => {
  const onRevision = vi.fn()
  const { store, crash } = await openStoreClient(undefined, { onRevision })
  // The writes are sent together, yet the last one must win: the cursor is expected to be 3 after
  // the crash.
  await Promise.all([1, 2, 3].map((value) => store.writeCursor(workspaceId, 'reviews', value)))
  const revision = await store.revision()
  const latest = () => onRevision.mock.lastCall?.[0]
  await vi.waitFor(() => expect(latest()?.revision).toBe(revision))
  const { streamId } = latest()
  const told = onRevision.mock.calls.map(([change]) => change.revision)
  // A set drops repeats, so hearing 1, 1, 2 would fail against 1, 2. Revisions may be skipped, but
  // none may be told twice.
  expect(told).toEqual([...new Set(told)])

  crash()
  await vi.waitFor(async () => expect(await store.readCursor(workspaceId, 'reviews')).toBe(3))
  // After the crash the revision is the same but the stream is a new one, so readers need both
  // values to notice the restart.
  await vi.waitFor(() => expect(latest().streamId).not.toBe(streamId))
  expect(latest().revision).toBe(revision)
})

test('while another program holds the lock, reads are answered and writes are refused as busy', async () => {
  const onUnavailable = vi.fn()
  const { store, path } = await openStoreClient(undefined, { onUnavailable })
  await store.writeCursor(workspaceId, 'reviews', 1)
  const other = new Database(path)
  onTestFinished(() => void other.close())
  // Takes SQLite's write lock at once, without waiting for a first write. Other connections can
  // still read.
  other.exec('BEGIN IMMEDIATE')

  expect(await store.issues(workspaceId)).toEqual([])
  expect(await store.readCursor(workspaceId, 'reviews')).toBe(1)
  await expect(store.writeCursor(workspaceId, 'reviews', 2)).rejects.toMatchObject({
    name: 'WorkspaceSaveError',
    reason: 'storage-busy',
  })
  other.exec('ROLLBACK')
  await store.writeCursor(workspaceId, 'reviews', 2)
  // A held lock is an answer to one write and must not be reported as unavailable storage, or
  // routines would stop for it.
  expect(onUnavailable).not.toHaveBeenCalled()
})

test.skipIf(!canMount())(
  'a full disk stops routines until there is room (needs the right to mount)',
  async () => {
    const disk = await makeTestFolder()
    mountUntilTestEnds(['-t', 'tmpfs', '-o', 'size=4m', 'tmpfs', disk], disk)
    const heard: (string | null)[] = []
    const databasePath = join(disk, 'routines.sqlite')
    const { client, store } = await openStoreClient(databasePath, {
      // `gates` is declared further down. This works because the callback runs only on a failure,
      // after the declaration has been reached.
      onUnavailable: (failure) => gates.invalidate(failure),
    })
    const gates: RoutineStorageGates = new RoutineStorageGates({
      workspaceId,
      clock,
      client,
      databasePath,
      preferences: { read: async () => [] },
      changed: ({ reason }) => heard.push(reason),
    })
    onTestFinished(() => gates.close())
    await gates.execution.require()

    const filler = join(disk, 'film')
    const write = () => store.recordOccurrence(makeOccurrence({ message: 'x'.repeat(1000) }))
    // The file is as large as the whole disk: 4 × 1024 × 1024 is 4,194,304 bytes. Writing it may
    // fail partway, which is ignored, since the part already written takes up the room.
    await writeFile(filler, Buffer.alloc(4 * 1024 * 1024)).catch(() => {})
    await expect(write()).rejects.toMatchObject({ reason: 'storage-full' })
    expect(gates.read()).toMatchObject({ state: 'blocked', reason: 'storage-full' })
    // The refused write left nothing behind, and reads are still answered while the gates are
    // blocked.
    expect(await store.activeOccurrences(workspaceId)).toEqual([])

    await rm(filler)
    // Asks for a check at once, since the wait after the failure runs on the real clock.
    expect(await gates.recheck()).toMatchObject({ state: 'ready' })
    await write()
    expect(await store.activeOccurrences(workspaceId)).toHaveLength(1)
    expect(heard.at(-1)).toBe(null)
  },
)

test('a file that is no database is not opened again until somebody asks for it', async () => {
  const onUnavailable = vi.fn()
  const { client, store, path } = await openStoreClient(undefined, { onUnavailable })
  await store.writeCursor(workspaceId, 'reviews', 1)
  await client.dispose()
  const intact = await damage(path)

  const again = await openStoreClient(path, { onUnavailable })
  const damaged = { code: 'uncertain-outcome', detail: { routineStorageScope: 'store' } }
  await expect(again.store.revision()).rejects.toMatchObject(damaged)
  expect(onUnavailable).toHaveBeenCalledWith(expect.objectContaining(damaged))
  // The client must leave a file it can't read untouched, as it may be all that is left to recover
  // from.
  expect(await readFile(path, 'utf8')).toBe('Something else')
  await intact()
  // The file is whole again, but the client keeps to its refusal until `restart` makes it open the
  // file anew.
  await expect(again.store.revision()).rejects.toMatchObject(damaged)
  await again.client.restart()
  expect(await again.store.readCursor(workspaceId, 'reviews')).toBe(1)

  await again.client.dispose()
  await expect(again.store.revision()).rejects.toThrow('Routine storage has stopped.')
})

/** Leaves nothing of a database; answers how to take that back. */
async function damage(path: string) {
  // Whoever closes the database last takes its changes into the file.
  new Database(path).pragma('journal_mode=DELETE')
  // Read after the change of mode, so that the copy holds everything that was saved and can be put
  // back by itself.
  const content = await readFile(path)
  await writeFile(path, 'Something else')
  return () => writeFile(path, content)
}

test('a turn goes on with what it has saved when the process was killed in the middle', async () => {
  const { store, crash } = await openStoreClient()
  const run = makeOccurrence({ routineIds: ['task-capture'], state: 'running' })
  const checkpoint = { occurrenceId: run.occurrenceId, executionToken: 'turn' }
  const work = makeWork({ generation: 0, checkpoint })
  await store.admitWork(run, [work])
  // Names the run, the work and the token used in the checkpoint above, so that the snapshots
  // belong to the turn that was admitted.
  const owner = {
    workId: work.id,
    workspaceId,
    generation: 0,
    revision: 0,
    occurrenceId: run.occurrenceId,
    runGeneration: 0,
    turn: 0,
    executionToken: 'turn',
  }
  // The value has 20,971,520 characters and `late` has 4, so the length alone tells which write
  // was kept.
  const [key, value] = ['a'.repeat(64), 'x'.repeat(20 * 1024 * 1024)]
  await store.writeStageSnapshot({ owner, key, value })
  // Not awaited, so that the crash can meet it halfway. The `catch` is attached at once, because
  // the write may fail before anything waits for it.
  const late = store.writeStageSnapshot({ owner, key, value: 'late' }).catch(() => 'lost')
  crash()
  await late
  const saved = await vi.waitFor(() => store.readStageSnapshot({ owner, key }))
  // Either value is right, since the crash may come before or after the late write is saved. A
  // missing or partly written value is not.
  expect([value.length, 'late'.length]).toContain(saved?.length)
  expect(await store.workForOccurrence(workspaceId, run.occurrenceId)).toEqual([work])
})
