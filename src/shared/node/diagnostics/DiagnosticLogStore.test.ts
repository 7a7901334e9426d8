/*
 * Tests the log store on real folders, partly with several processes that write to one folder
 * while some are killed. Other tests move the clock, set small limits or put damaged files in
 * place, then read the log back with snapshot. A store must be initialized before it can append,
 * and append needs the generation that initialize or clear returned.
 */
import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { bundlePrograms } from '../../../../test/support/bundlePrograms.ts'
import { makeEnvironment, makeRecord } from '../../../../test/support/diagnostics.ts'
import { makeTestFolder } from '../../../../test/support/makeTestFolder.ts'
import { stop } from '../../../../test/support/runBundled.ts'
import { DiagnosticLogStore } from './DiagnosticLogStore.ts'

const day = 86_400_000
const id = '0f8fad5b-d9cb-469f-a165-70867728950e'

test('of processes that write, prune and are killed at once, only unwritten records are missing', async () => {
  const folder = await makeTestFolder()
  // The store judges a segment's age by the 13 digits that begin its name, so a name from eight
  // days ago is enough to make these files removable.
  const expired = `${String(Date.now() - 8 * day).padStart(13, '0')}-${id}`
  for (let n = 0; n < 50; n++) await writeFile(join(folder, `${expired}-${n}.jsonl`), 'old')
  const programs = await bundlePrograms({ write: 'test/programs/writeDiagnostics.ts' })

  // The latest count that each writer reported, by its operation id. What was reported must be in
  // the log; what was written just before a kill may be there too.
  const certain = new Map<string, number>()
  const startWriter = (rounds: number) => {
    const operationId = randomUUID()
    const program = join(programs, 'write.mjs')
    const writer = spawn(process.execPath, [program, folder, operationId, String(rounds)], {
      stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    })
    onTestFinished(() => stop(writer))
    writer.on('message', (count) => certain.set(operationId, Number(count)))
    return writer
  }
  const survivors = [startWriter(25), startWriter(25)]
  // Listening starts before the kills, so a writer that finishes early isn't missed.
  const survived = survivors.map((writer) => once(writer, 'disconnect'))
  const kills = 4
  const killAgainAndAgain = async (rounds: number[]) => {
    for (const round of rounds) {
      // So many rounds that the writer is still busy when it is stopped, after it has reported the
      // given number of times.
      const victim = startWriter(1_000_000)
      for (let written = 0; written < round; written++) await once(victim, 'message')
      await stop(victim)
    }
  }
  // Two chains of two kills make the four expected, and run while the two survivors write.
  await Promise.all([killAgainAndAgain([1, 4]), killAgainAndAgain([3, 2])])
  await Promise.all(survived)

  const store = openStore(folder)
  const { uncleanExits } = await store.initialize(makeEnvironment())
  const { records, invalid } = await store.snapshot()
  for (const [operationId, count] of certain) {
    const own = records.filter(({ context }) => context.operationId === operationId)
    const counts = own.map(({ fields }) => fields.count)
    // Each count must equal its index, which rules out gaps, duplicates and a wrong order in one
    // go.
    expect(counts).toEqual(counts.map((_, index) => index))
    expect(counts.length).toBeGreaterThanOrEqual(count)
  }
  // Each kill can leave one half line, and each was noticed by one later start.
  expect(invalid).toBeLessThanOrEqual(kills)
  const noticed = records.filter(({ event }) => event === 'app.unclean-exit')
  // Adds the exits that this start found to those recorded by earlier starts, so each kill must be
  // counted once and by one process only.
  expect(noticed.reduce((sum, { fields }) => sum + fields.count!, uncleanExits)).toBe(kills)
  const left = await readdir(folder)
  expect(left.filter((name) => name.startsWith(expired) || name.startsWith('claim-'))).toEqual([])
})

test('segments end with their size and day, and the oldest make room for the newest', async () => {
  const folder = await makeTestFolder()
  let now = Date.parse('2030-05-01T23:59:59Z')
  // All forty carry the same time, one second before midnight UTC, so their sequence decides the
  // order in which they are read back.
  const records = Array.from({ length: 40 }, (_, count) =>
    makeRecord({ timestamp: new Date(now).toISOString(), sequence: count, fields: { count } }),
  )
  // Measured on a record with a two-digit count, as most of them have; the extra byte is the line
  // break.
  const line = Buffer.byteLength(JSON.stringify(records[10])) + 1
  // Eight lines to a segment and 24 in all. Headers use part of that, so fewer records than this
  // fit.
  const limits = { retentionMs: 7 * day, totalBytes: line * 24, segmentBytes: line * 8 }
  const store = openStore(folder, { now: () => now, limits })
  const { generation } = await store.initialize(makeEnvironment())

  expect(await store.append(records.slice(0, 2), generation)).toBe(true)
  // Crosses into the next day, so the next two records need a new segment although the first has
  // room left.
  now += 1000
  expect(await store.append(records.slice(2, 4), generation)).toBe(true)
  expect(await segmentSizes(folder)).toHaveLength(2)
  expect(await store.append(records.slice(4), generation)).toBe(true)

  const sizes = await segmentSizes(folder)
  expect(Math.max(...sizes)).toBeLessThanOrEqual(limits.segmentBytes)
  const log = await store.snapshot()
  expect(log.bytes).toBe(sizes.reduce((sum, size) => sum + size))
  expect(log.bytes).toBeLessThanOrEqual(limits.totalBytes)
  // What remains must be the newest records without a gap, not just a number of them.
  expect(log.records).toEqual(records.slice(-log.records.length))
  expect(log.records.length).toBeGreaterThan(12)

  // One millisecond beyond the retention, counted from the last write, makes the whole log too
  // old.
  now += 7 * day + 1
  expect(await store.snapshot()).toMatchObject({ records: [], bytes: 0 })
})

test('a failed write spoils nothing that is written after it', async () => {
  const folder = await makeTestFolder()
  const store = openStore(folder)
  const { generation } = await store.initialize(makeEnvironment())
  await store.append([makeRecord()], generation)
  const [segment = ''] = await segments(folder)
  await rm(join(folder, segment))
  // A folder under the segment's name makes the next append fail with EISDIR. The store then
  // forgets that segment, so the following append begins another, and reading skips the folder
  // because it isn't a file.
  await mkdir(join(folder, segment))

  await expect(store.append([makeRecord()], generation)).rejects.toMatchObject({ code: 'EISDIR' })
  const next = makeRecord()
  await store.append([next], generation)
  const last = makeRecord({ sequence: next.sequence + 1 })
  // A process that is about to end also writes again what may not have got there.
  store.appendLast([next, last])
  expect((await store.snapshot()).records).toEqual([next, last])
})

test('what this system did not write is counted and left out', async () => {
  const folder = await makeTestFolder()
  const store = openStore(folder)
  await store.initialize(makeEnvironment())
  const good = makeRecord({ operation: 'settings.get' })
  // After the header and one good record come an unknown operation, an unknown field and a record
  // that is too old. The first two of these count as invalid; the old one is left out without
  // being counted.
  const lines = [
    { header: 1, environment: makeEnvironment() },
    good,
    { ...good, operation: 'a.name.that.tells.something' },
    { ...good, fields: { path: '/home/somebody' } },
    { ...good, timestamp: new Date(Date.now() - 8 * day).toISOString() },
  ]
  const text = lines.map((line) => JSON.stringify(line)).join('\n')
  // Ends in the middle of a line, as after a process that was killed while writing, and adds the
  // third invalid entry.
  await writeFile(join(folder, `${Date.now()}-${id}-0.jsonl`), `${text}\n{"schemaVers`)
  // Too large for a segment, so the store doesn't read it and counts the whole file as one, which
  // makes four.
  await writeFile(join(folder, `${Date.now()}-${id}-1.jsonl`), 'x'.repeat(3 * 1024 * 1024))
  const { records, invalid, environments } = await store.snapshot()
  expect({ records, invalid, environments }).toEqual({
    records: [good],
    invalid: 4,
    environments: [makeEnvironment()],
  })
})

test('clearing reaches every process, and keeps what identifiers stand for', async () => {
  const folder = await makeTestFolder()
  // Two stores on one folder stand for two processes: each has its own launch id and its own
  // memory of the state.
  const [store, other] = [openStore(folder), openStore(folder)]
  expect(() => store.hash('me')).toThrow('Diagnostic store is not ready')
  const { generation } = await store.initialize(makeEnvironment())
  await other.initialize(makeEnvironment())
  const hash = store.hash('me')
  expect(hash).toMatch(/^[a-f0-9]{64}$/)

  await store.append([makeRecord()], generation)
  const next = await other.clear()
  // This store still remembers the old generation and learns of the clearing only by reading the
  // state file again.
  expect(await store.append([makeRecord()], generation)).toBe(false)
  expect(await store.append([makeRecord()], next)).toBe(true)
  expect((await other.snapshot()).records).toHaveLength(1)
  // Clearing replaces the generation but not the key, so a hash means the same before and after.
  expect([store.hash('me'), other.hash('me')]).toEqual([hash, hash])
})

test('a damaged state file is neither used nor replaced', async () => {
  const folder = await makeTestFolder()
  await writeFile(join(folder, 'state.json'), '{"key":')
  await expect(openStore(folder).initialize(makeEnvironment())).rejects.toThrow(
    'Diagnostic state unavailable',
  )
  // The file must stay byte for byte, since initialize may create a state only where there is
  // none.
  expect(await readFile(join(folder, 'state.json'), 'utf8')).toBe('{"key":')
})

async function segments(folder: string) {
  return (await readdir(folder)).filter((name) => name.endsWith('.jsonl'))
}

async function segmentSizes(folder: string) {
  const entries = (await segments(folder)).map((name) => stat(join(folder, name)))
  return (await Promise.all(entries)).map(({ size }) => size)
}

function openStore(folder: string, options?: Partial<StoreOptions>) {
  return new DiagnosticLogStore(folder, { operations: new Set(['settings.get']), ...options })
}

/**
 * Taken from the constructor because the store doesn't export the type of its options.
 */
type StoreOptions = ConstructorParameters<typeof DiagnosticLogStore>[1]
