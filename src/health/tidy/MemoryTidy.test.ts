/*
 * Runs the tidy through the real scheduler, over files in a test folder and a health process
 * forked from the build, with a clock moved by hand and an adjudicator that rejects. openTidy
 * builds scans, repairs, judgments and tidy around one memory, and gives the executor a
 * maintenance object that passes requests on to the tidy. One test starts the routine on request;
 * the other lets the clock reach the due time and counts the copies left while the activity of the
 * user changes.
 */
import { execFileSync } from 'node:child_process'
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { openExecutor } from '../../../test/support/openExecutor.ts'
import { TestClock } from '../../../test/support/TestClock.ts'
import { Services } from '../../platform/system/Services.ts'
import type { MemoryMaintenance } from '../../routines/memory/MemoryMaintenance.ts'
import { HealthJudgments } from '../judgments/HealthJudgments.ts'
import { HealthRepairs } from '../repairs/HealthRepairs.ts'
import { HealthScans } from '../scans/HealthScans.ts'
import { MemoryHealthWorkerClient } from '../worker/MemoryHealthWorkerClient.ts'
import { MemoryTidy } from './MemoryTidy.ts'

// The health process is started from dist, so the build must be complete before the first test;
// execFileSync waits for it and throws when it fails.
beforeAll(() => void execFileSync(process.execPath, ['scripts/build.js']))

const minute = 60_000
/**
 * Both files of a pair get the same text, which makes them exact duplicates; pairs of different
 * names differ.
 */
const copy = (name: string) => `# ${name}\n\nThe ${name} is ours. See [[Now]].\n`

/** The routine of the tidy over a real memory and its health process, without any AI. */
async function openTidy(clock = new TestClock()) {
  const names = ['Pier', 'Quay', 'Dock']
  const documents = names.flatMap((name) => [
    [`Notes/${name}.md`, copy(name)],
    [`Notes/${name} (imported 1).md`, copy(name)],
  ])
  // The tidy is declared further down, because it needs the memory that openExecutor returns. The
  // arrow function looks it up when a request comes, so no request may come before openTidy has
  // got that far.
  const maintenance: MemoryMaintenance = { maintain: (request) => tidy.maintain(request) }
  const opened = await openExecutor({
    documents: { ...Object.fromEntries(documents), 'Notes/Old.md': 'Long gone' },
    clock,
    maintenance,
    kinds: [],
  })
  const { memory, root, policy: settings } = opened
  const place = {
    workspaceRoot: root,
    deviceKey: 'device',
    snapshotFolder: join(root, '../snapshots'),
  }
  const worker = new MemoryHealthWorkerClient(new Services(resolve('dist')), place, memory)
  onTestFinished(() => worker.dispose())
  const policy = async () => settings
  const shared = { workspace: root, deviceKey: 'device', memory, worker, policy, ports: {} }
  const scans = new HealthScans({ ...shared, clock, announce() {} })
  onTestFinished(async () => void (await scans.close()))
  const manager = { repairManagedInstructions: () => Promise.reject(new Error('Nothing to do.')) }
  const repairs = new HealthRepairs({ ...shared, manager, scans })
  const adjudicator = { review: () => Promise.reject(new Error('There is no AI.')) }
  const judgments = new HealthJudgments({ ...shared, scans, repairs, adjudicator })
  const tidy = new MemoryTidy({ ...shared, scans, repairs, judgments })
  const copies = async () =>
    (await readdir(join(root, 'vault/Notes'))).filter((name) => name.includes('imported')).length
  const { scheduler } = opened
  return {
    ...opened,
    copies,
    /** Lets time pass, but none while a run is at work, for it takes real time. */
    async pass(minutes: number) {
      // Goes minute by minute, so that a run which falls due on the way is finished before the
      // next minute passes.
      for (let passed = 0; passed < minutes; passed++) {
        await clock.advance(minute)
        await vi.waitFor(async () => expect((await scheduler.queue()).running).toEqual([]))
      }
    },
  }
}

test('without any AI the tidy repairs what is certain and empties the trash', async () => {
  const { scheduler, store, memory, root, copies, pass } = await openTidy()
  const { id, revision } = await memory.readByPath('Notes/Old.md')
  await memory.trash(id, revision)
  const trash = join(root, '.tav/trash')
  const [token] = await readdir(trash)
  const record = join(trash, token!, 'record.json')
  const text = await readFile(record, 'utf8')
  // Only the year is replaced, which makes the entry old enough to be purged while the rest of its
  // record stays as it was written.
  await writeFile(record, text.replace(/"trashedAt": "\d{4}/, '"trashedAt": "2001'))

  scheduler.start()
  const { occurrenceId } = await scheduler.runNow('memory-tidy-daily')
  await pass(1)
  expect(await store.occurrence(occurrenceId)).toMatchObject({
    state: 'completed',
    // With Now.md, which listed the copies.
    stepReceipts: [{ counts: { repaired: 4, repairFailed: 0 } }, { counts: { purged: 1 } }],
  })
  expect(await copies()).toBe(0)
  expect(await readdir(trash)).not.toContain(token)
})

test('beside the user it makes one repair each half hour, and all others once the computer rests', async () => {
  // The tidy is due at two in Berlin, which is midnight here.
  const opened = await openTidy(new TestClock('2030-05-01T23:59:00Z'))
  const { scheduler, surroundings, copies, pass } = opened
  surroundings.activity = 'active'
  scheduler.start()
  // The first half hour leaves all 3 copies, the next two leave 2 and 1, and two idle minutes
  // suffice for the last.
  const left: number[] = []
  for (let slice = 0; slice < 3; slice++) {
    await pass(30)
    left.push(await copies())
  }
  surroundings.activity = 'idle'
  await pass(2)
  expect([...left, await copies()]).toEqual([3, 2, 1, 0])
})
