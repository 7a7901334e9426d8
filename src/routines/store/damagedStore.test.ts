/*
 * Writes known records into a SQLite database, spoils chosen bytes of the closed file and checks
 * through a newly opened store client that the records still come back. `makeFile` gives each test
 * its own file, finds the byte positions of a text and writes spoiled versions. The client must be
 * disposed before the bytes are read, since the store works on the file until then. Where a run is
 * beyond mending, its absence, a notice and a refusal are expected instead.
 */
import { rmSync } from 'node:fs'
import { copyFile, readFile, writeFile } from 'node:fs/promises'
import Database from 'better-sqlite3'
import { expect, test } from 'vitest'
import { openStoreClient } from '../../../test/support/openStoreClient.ts'
import { makeOccurrence, makePreference } from '../../../test/support/routineRuns.ts'
import { makeWork } from '../../../test/support/supervisedWork.ts'
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'

const workspaceId = 'workspace-1'
// Texts that the file has of nothing else; they are in the records, their copies and the indexes.
const marks = {
  run: '2031-02-03T04:05:06.789Z',
  work: '2032-02-03T04:05:06.789Z',
  setting: '2033-02-03T04:05:06.789Z',
}
const policyVersion = 'The policy of the first run'
const run = makeOccurrence({
  routineIds: ['task-capture'],
  scheduledFor: marks.run,
  policyVersion,
})
/**
 * Its time contains none of the marks, so damage aimed at the first run leaves this one alone.
 */
const other = makeOccurrence({ occurrenceId: 'run-2', scheduledFor: '2031-02-04T00:00:00.000Z' })
const work = makeWork({
  generation: 0,
  admittedAt: marks.work,
  checkpoint: { occurrenceId: run.occurrenceId },
})
const setting = makePreference({ routineId: 'task-capture', updatedAt: marks.setting })

const everything = {
  active: [run.occurrenceId, other.occurrenceId],
  run,
  works: [work],
  pending: [work],
  settings: [setting],
}

/** A closed database, and every place in its file where a mark stands. */
async function makeFile() {
  const { client, store, path } = await openStoreClient()
  await store.initializePreferences(workspaceId, [setting])
  await store.admitWork(run, [work])
  await store.recordOccurrence(other)
  await client.dispose()
  // Only then are all changes in the file itself.
  const database = new Database(path)
  // Moves what is still in the write-ahead log into the main file. Without it, `content` could
  // lack the last writes and a mark might not be found.
  database.pragma('wal_checkpoint(TRUNCATE)')
  database.close()
  const content = await readFile(path)
  const placesOf = (mark: string) => {
    const places: number[] = []
    for (let at = content.indexOf(mark); at >= 0; at = content.indexOf(mark, at + 1))
      places.push(at)
    return places
  }
  const damage = (places: number[]) => {
    // Starts from a fresh copy of the sound content, so damages don't add up and whatever an
    // earlier opening wrote is gone. The letter lands on the sixth character: at two places of
    // 2031-02-03 the texts become 2031-a2-03 and 2031-b2-03. A seventh place would get an `a`
    // again.
    const damaged = Buffer.from(content)
    // Two texts that are still equal would prove each other.
    for (const [index, place] of places.entries()) damaged.write('abcdef'[index % 6]!, place + 5)
    // A write-ahead log left by an earlier opening could be replayed over the new content and hide
    // the damage; `force` accepts that there may be none.
    for (const end of ['-wal', '-shm']) rmSync(path + end, { force: true })
    return writeFile(path, damaged)
  }
  return { path, placesOf, damage }
}

async function readAll(store: RoutineStore) {
  return {
    active: (await store.activeOccurrences(workspaceId)).map(({ occurrenceId }) => occurrenceId),
    run: await store.occurrence(run.occurrenceId),
    works: await store.workForOccurrence(workspaceId, run.occurrenceId),
    pending: await store.pendingWork(workspaceId),
    settings: await store.preferences(workspaceId),
  }
}

test('one changed byte anywhere in a run, a work or a setting does no harm, and is mended', async () => {
  const { path, placesOf, damage } = await makeFile()
  for (const [name, mark] of Object.entries(marks)) {
    const places = placesOf(mark)
    // With no places the loop below would pass without testing anything, and with one there would
    // be no second copy to mend from.
    expect(places.length).toBeGreaterThan(1)
    for (const place of places) {
      await damage([place])
      const { client, store } = await openStoreClient(path)
      expect({ name, place, ...(await readAll(store)) }).toEqual({ name, place, ...everything })
      await store.prune('2030-01-01T00:00:00.000Z')
      await client.dispose()
      const database = new Database(path, { readonly: true })
      expect([name, place, database.pragma('integrity_check', { simple: true })]).toEqual([
        name,
        place,
        'ok',
      ])
      database.close()
    }
  }
})

test('without one sound index nothing is lost, neither now nor in a backup', async () => {
  const { path } = await makeFile()
  await disorderIndexes(path)
  const snapshot = `${path}-snapshot`
  // Copied before the store opens the file, so the snapshot has the same disorder and `restore`
  // must cope with it by itself.
  await copyFile(path, snapshot)
  const { store } = await openStoreClient(path)
  expect(await readAll(store)).toEqual(everything)
  await store.recordOccurrence({ ...other, state: 'running' })
  await store.restore(snapshot, workspaceId)
  const { active, settings } = everything
  expect(await readAll(store)).toMatchObject({ active, settings })
})

/** Has each index name its first two rows in the wrong order, so that searches miss them. */
async function disorderIndexes(path: string) {
  const database = new Database(path, { readonly: true })
  const pages = database
    .prepare(
      `SELECT pgoffset FROM dbstat JOIN sqlite_schema USING (name)
        WHERE type = 'index' AND pagetype = 'leaf' AND ncell > 1`,
    )
    .pluck()
    .all() as number[]
  database.close()
  const content = await readFile(path)
  // A leaf page has a header of 8 bytes, then one pointer of 2 bytes per cell. Reversing all four
  // bytes and then each pair swaps the first two pointers whole: 0F A0 0F 50 becomes 50 0F A0 0F,
  // then 0F 50 0F A0. `subarray` shares memory with `content`, so the swap happens in place.
  for (const page of pages)
    content
      .subarray(page + 8, page + 12)
      .swap32()
      .swap16()
  await writeFile(path, content)
}

test.each([
  'runs',
  'config',
  'supervision',
  'supervision_committed',
  'routine_record_committed',
  'routine_record_versions',
])(
  'without a page of the table "%s" nothing is lost, neither now nor in a backup',
  async (table) => {
    const { path } = await makeFile()
    const database = new Database(path, { readonly: true })
    const pages = database
      .prepare(`SELECT pgoffset FROM dbstat WHERE pagetype = 'leaf' AND name = ?`)
      .pluck()
      .all(table) as number[]
    database.close()
    // The first two row pointers will both read 65535, where no row begins. Just the first leaf
    // listed is hit; any others of the table stay sound.
    const content = await readFile(path)
    // Where the rows of the page are said to begin.
    content.fill(0xff, pages[0]! + 8, pages[0]! + 12)
    await writeFile(path, content)
    const snapshot = `${path}-snapshot`
    await copyFile(path, snapshot)

    const { store } = await openStoreClient(path)
    expect(await readAll(store)).toEqual(everything)
    await store.recordOccurrence({ ...other, state: 'running' })
    await store.restore(snapshot, workspaceId)
    const { active, settings } = everything
    expect(await readAll(store)).toMatchObject({ active, settings })
  },
)

test('without the pages that tell where the tables lie nothing is lost', async () => {
  const { path } = await makeFile()
  const database = new Database(path, { readonly: true })
  // The first of these pages starts at offset 0 and also has the file header, so zeroing it takes
  // away more than the definitions.
  const pages = database
    .prepare(`SELECT pgoffset FROM dbstat WHERE name = 'sqlite_schema'`)
    .pluck()
    .all() as number[]
  database.close()
  const content = await readFile(path)
  for (const page of pages) {
    await writeFile(path, Buffer.from(content).fill(0, page, page + 4096))
    const { client, store } = await openStoreClient(path)
    expect({ page, ...(await readAll(store)) }).toEqual({ page, ...everything })
    await client.dispose()
  }
})

test('a changed letter in the definitions of tables, indexes and triggers does no harm', async () => {
  const { path, placesOf, damage } = await makeFile()
  for (const text of ['payload TEXT NOT NULL', 'INSERT OR IGNORE INTO', 'result_time DESC']) {
    // A text that isn't in the file falls back to place 0, which the next check refuses.
    const [place = 0] = placesOf(text)
    expect(place).toBeGreaterThan(0)
    await damage([place])
    const { client, store } = await openStoreClient(path)
    expect({ text, ...(await readAll(store)) }).toEqual({ text, ...everything })
    // Reads don't fire triggers, so a write is tried as well.
    await store.recordOccurrence({ ...other, state: 'running' })
    await client.dispose()
  }
})

test.each([
  ['text', policyVersion],
  ['due time', marks.run],
])(
  'a run whose %s is damaged on both sides is missing from the lists, and a notice says so',
  async (_, mark) => {
    const { path, placesOf, damage } = await makeFile()
    // All places are hit, with changing letters, so no two neighbouring copies agree on a text to
    // mend from.
    await damage(placesOf(mark))
    const { store } = await openStoreClient(path)
    expect((await store.activeOccurrences(workspaceId)).map((one) => one.occurrenceId)).toEqual([
      other.occurrenceId,
    ])
    expect(await store.issues(workspaceId)).toMatchObject([
      { stepId: 'storage-integrity', occurrenceId: run.occurrenceId },
    ])
    // Asked for by its id, the run is refused as uncertain; an empty answer would pass it off as
    // never recorded.
    await expect(store.occurrence(run.occurrenceId)).rejects.toMatchObject({
      code: 'uncertain-outcome',
    })
    await store.recordOccurrence({ ...other, state: 'running' })
  },
)
