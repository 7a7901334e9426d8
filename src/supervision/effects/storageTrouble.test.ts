/*
 * Checks that settling a failed run gets through a time in which the store cannot be written, once
 * because another connection holds the SQLite database and once because the disk is full. Both
 * tests share one setup of three documents, change some of them in a run, let it fail, and settle
 * during the trouble and after it. In the end both expect the answer `safe` and the original
 * texts.
 */
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import Database from 'better-sqlite3'
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { canMount, mountUntilTestEnds } from '../../../test/support/mounts.ts'
import { makeTidy } from '../../../test/support/nightlyTidy.ts'
import { openMemory } from '../../../test/support/openMemory.ts'
import { openStoreClient } from '../../../test/support/openStoreClient.ts'
import { makeStepReceipt } from '../../../test/support/routineRuns.ts'

const documents = { 'Notes/a.md': '# A\n', 'Notes/b.md': '# B\n', 'Notes/c.md': '# C\n' }

/** A run that has changed two documents and has failed; the third could not be changed any more. */
async function openTrouble() {
  const { memory, read } = await openMemory(documents)
  const { store, path } = await openStoreClient()
  const tidy = makeTidy(memory, store)
  // Reads the revision right before each append, which has to name the state it builds on.
  const append = async (name: string) => {
    const { id, revision } = await memory.readByPath(`Notes/${name}.md`)
    return memory.append(id, 'Tidied.', revision)
  }
  const texts = () => Promise.all(Object.keys(documents).map(read))
  // Fetches the run anew for each try, so that a later try starts from what is stored by then.
  const settle = async () => {
    const { status } = await tidy.reconcile((await store.occurrence('run-1'))!)
    return status
  }
  return { ...tidy, append, texts, settle, path }
}

test('a store that another program holds for a while is waited for', async () => {
  const { run, fail, append, settle, texts, path, clock, workOf, registry } = await openTrouble()
  /** As a backup program does. */
  const whileHeld = async <T>(work: () => Promise<T>) => {
    const other = new Database(path)
    other.exec('BEGIN IMMEDIATE')
    // The five seconds count from here, not from the end of the work. Closing the connection drops
    // its open transaction and with it the write lock, and `finally` waits for that even if the
    // work fails early.
    const isOver = wait(5000).then(() => other.close())
    return work().finally(() => isOver)
  }
  const tidied = await run(async () => {
    await append('a')
    // This append may succeed or fail under the lock; the test accepts both.
    await whileHeld(async () => append('b').catch(() => {}))
  })
  const answers: string[] = []
  await fail()
  await whileHeld(async () => {
    const stepReceipts = [makeStepReceipt('trash-retention', { counts: { retentionDays: 30 } })]
    const verified = await registry.verifyAttempt({ ...tidied, stepReceipts })
    expect(verified.stepReceipts[0]?.verification?.status).toBe('verified')
    answers.push(await settle())
  })
  while (answers.at(-1) !== 'safe') {
    clock.sleep(2 * 60_000)
    answers.push(await settle())
  }
  // Looks at every answer so far, so that an `uncertain` is not hidden by a later `safe`.
  expect(answers).not.toContain('uncertain')
  expect(await texts()).toEqual(Object.values(documents))
  // The work itself still waits; only its changes are done with.
  expect(await workOf()).toMatchObject({ state: 'waiting', effectSummary: { unsettled: 0 } })
})

test.skipIf(!canMount())(
  'on a full disk nothing is told, and all goes back once there is room (needs the right to mount)',
  async () => {
    const disk = await makeTestFolder()
    mountUntilTestEnds(['-t', 'tmpfs', '-o', 'size=8m', 'tmpfs', disk], disk)
    // Set before the setup is opened, so that folders made in the system's temporary directory
    // from here on lie on the small disk.
    vi.stubEnv('TMPDIR', disk)
    onTestFinished(() => void vi.unstubAllEnvs())
    const { run, fail, append, settle, texts, clock } = await openTrouble()
    const film = join(disk, 'film')
    // Asks for the full 8 MiB, more than the disk has left. The write error is expected, and the
    // partial file takes up the remaining room.
    const fill = () => writeFile(film, Buffer.alloc(8 * 1024 * 1024)).catch(() => {})
    await run(async () => {
      await append('a')
      await append('b')
      await fill()
      await expect(append('c')).rejects.toThrow()
      await rm(film)
    })
    // The failure is recorded while there is room; the disk is filled again only afterwards, so
    // that it is the settling that meets it full.
    await fail()
    await fill()
    expect(await settle()).toBe('deferred')
    expect(await settle()).toBe('deferred')
    await rm(film)
    // It lets others have their turn after a while, and then needs another one itself.
    await expect
      .poll(() => {
        clock.sleep(2 * 60_000)
        return settle()
      })
      .toBe('safe')
    expect(await texts()).toEqual(Object.values(documents))
  },
)
