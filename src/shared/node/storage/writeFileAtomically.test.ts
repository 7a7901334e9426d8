/*
 * Checks that a save either replaces a file whole or leaves the old text, and that a failed save
 * leaves no temporary file behind. Several cases use real conditions: processes killed while they
 * write, a full disk, a mount point, a read-only folder. Errors that a healthy drive does not give
 * are injected through the shared file replacer, which `failToReplace` swaps and puts back when
 * the test ends. The failure cases list the folder as well as read the file, because the old text
 * alone would not reveal a leftover.
 */
import { once } from 'node:events'
import { chmod, readdir, readFile, rename, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { makeTestFolder } from '../../../../test/support/makeTestFolder.ts'
import { canMount, mountUntilTestEnds } from '../../../../test/support/mounts.ts'
import { runBundled, stop } from '../../../../test/support/runBundled.ts'
import { diagnostics } from '../../diagnostics/DiagnosticsFacade.ts'
import { setFileReplacer } from './fileReplacer.ts'
import { removeFileSafely } from './removeFileSafely.ts'
import { writeFileAtomically, writeJsonAtomically } from './writeFileAtomically.ts'

/**
 * Windows has no `getuid`, so the optional call gives undefined there and this is false.
 */
const isRoot = process.getuid?.() === 0
const saveLines = 'test/programs/saveLines.ts'

test('replaces a file with exactly the new text, for the owner only', async () => {
  const folder = await makeTestFolder()
  const file = join(folder, 'new', 'folder', 'state.json')
  await writeJsonAtomically(file, {})
  // `JSON.stringify(undefined)` gives undefined, not text, so the save is refused before the file
  // is touched and `{}` stays.
  await expect(writeJsonAtomically(file, undefined)).rejects.toThrow(TypeError)
  expect(await readFile(file, 'utf8')).toBe('{}\n')

  // Widened on purpose: the mode is 0o600 again below because the temporary file, created with
  // that mode, takes the place of this one.
  await chmod(file, 0o644)
  await Promise.all([
    writeFileAtomically(file, 'longer first'),
    writeFileAtomically(file, 'last ü'),
  ])
  expect(await readFile(file, 'utf8')).toBe('last ü')
  if (process.platform !== 'win32') expect((await stat(file)).mode & 0o777).toBe(0o600)

  // The second removal shows that a missing file is not an error.
  await removeFileSafely(file)
  await removeFileSafely(file)
  expect(await readdir(join(folder, 'new', 'folder'))).toEqual([])
})

test('two processes that are killed while they write leave only whole files', async () => {
  const folder = await makeTestFolder()
  const files = ['one', 'two', 'three'].map((name) => join(folder, name))
  for (let round = 0; round < 10; round++) {
    const writers = await Promise.all(
      ['first', 'second'].map((name) =>
        runBundled(saveLines, [`${name} writer, life ${round}:`, 'Infinity', ...files]),
      ),
    )
    // The files must hold this round's text before the kill, or the check for `life ${round}:`
    // below would fail.
    await Promise.all(writers.map((writer) => once(writer, 'message')))
    // A random delay makes the kill fall at different points of a write from round to round.
    await wait(Math.random() * 30)
    await Promise.all(writers.map(stop))

    for (const file of files) {
      const lines = (await readFile(file, 'utf8')).split('\n')
      // 20,000 lines that each end in a newline split into 20,001 pieces, the last one empty.
      // Without that piece, a single distinct line must remain; a mix of both writers would give
      // two.
      expect(lines).toHaveLength(20_001)
      expect(new Set(lines.slice(0, -1)).size).toBe(1)
      expect(lines[0]).toContain(`life ${round}:`)
    }
  }
  // Otherwise no process was killed in the middle of a write, and the test has shown nothing.
  expect(await readdir(folder)).toContainEqual(expect.stringContaining('.tmp-'))
})

test.skipIf(!canMount())('a full disk keeps the old text (needs the right to mount)', async () => {
  const disk = await makeTestFolder()
  mountUntilTestEnds(['-t', 'tmpfs', '-o', 'size=64k', 'tmpfs', disk], disk)
  const file = join(disk, 'state.json')
  await writeFileAtomically(file, 'old')

  // 100,000 bytes cannot fit in 64 KiB, so the write to the temporary file fails and the target is
  // never replaced.
  await expect(writeFileAtomically(file, 'x'.repeat(100_000))).rejects.toMatchObject({
    reason: 'storage-full',
    code: 'ENOSPC',
    message: 'Tavrin could not save workspace data.',
  })
  expect(await readFile(file, 'utf8')).toBe('old')
  expect(await readdir(disk)).toEqual(['state.json'])

  // This needs the space of the failed attempt to be free again, and the queue for this path to go
  // on after a rejection.
  await writeFileAtomically(file, 'fits again')
  expect(await readFile(file, 'utf8')).toBe('fits again')
})

test.skipIf(!canMount())(
  'a file that stays busy keeps its text (needs the right to mount)',
  async () => {
    const folder = await makeTestFolder()
    const file = join(folder, 'state.json')
    await writeFile(file, 'old')
    // The system refuses to replace a mount point as busy.
    mountUntilTestEnds(['--bind', file, file], file)

    const busy = { reason: 'storage-busy', code: 'EBUSY' }
    await expect(writeFileAtomically(file, 'new')).rejects.toMatchObject(busy)
    expect(await readFile(file, 'utf8')).toBe('old')
    expect(await readdir(folder)).toEqual(['state.json'])
  },
)

test.skipIf(process.platform === 'win32')('a read-only folder keeps the old text', async () => {
  const folder = await makeTestFolder()
  const file = join(folder, 'state.json')
  await writeFile(file, 'old')
  await chmod(folder, 0o555)
  // Otherwise only the superuser could remove it.
  onTestFinished(() => chmod(folder, 0o755))
  // The superuser may write everywhere.
  const user = isRoot ? { uid: 65534, gid: 65534 } : {}
  // A process of its own, so that the superuser's rights can be dropped for the writer without
  // changing those of the test runner.
  const writer = await runBundled(saveLines, ['new', '1', file], user)

  // `once` resolves to all arguments of the event: the message, then the handle, which is
  // undefined here.
  expect(await once(writer, 'message')).toEqual([
    { reason: 'storage-busy', code: 'EACCES', message: 'Tavrin could not save workspace data.' },
    undefined,
  ])
  expect(await readFile(file, 'utf8')).toBe('old')
  expect(await readdir(folder)).toEqual(['state.json'])
})

test('waits while another program holds the file, and notes the recovery', async () => {
  const events: unknown[] = []
  diagnostics.install({ emit: (...event) => events.push(event), capture() {} })
  failToReplace('EBUSY', 'EPERM')
  const file = join(await makeTestFolder(), 'state.json')

  await writeFileAtomically(file, 'new')
  expect(await readFile(file, 'utf8')).toBe('new')
  // Two queued codes fail two calls and the third succeeds, so `attempt` is 2, the number of
  // failures before the success.
  const fields = {
    stage: 'storage',
    attempt: 2,
    durationMs: expect.any(Number),
    outcome: 'completed',
  }
  expect(events).toEqual([['storage.recovered', fields]])
})

test('gives up at once on a failure that waiting cannot mend, and when the check refuses', async () => {
  const folder = await makeTestFolder()
  const file = join(folder, 'state.json')
  await writeFile(file, 'old')

  // Only one failure is queued, so a second attempt would succeed. The rejection therefore proves
  // that none was made.
  failToReplace('EXDEV')
  await expect(writeFileAtomically(file, 'new')).rejects.toMatchObject({
    reason: 'storage-unavailable',
  })

  failToReplace('EBUSY')
  const superseded = new Error('This run was superseded.')
  let checks = 0
  const check = () => {
    checks++
    // First before anything is written, then before each attempt to replace the file.
    if (checks === 3) throw superseded
  }
  // Check 1 passes before the write and check 2 before the first replacement, which fails with
  // EBUSY; check 3 then throws before a second one could succeed. `toBe` asks for the very same
  // error, not one wrapped as a failed save.
  await expect(writeFileAtomically(file, 'new', check)).rejects.toBe(superseded)
  await expect(removeFileSafely(file, () => Promise.reject(superseded))).rejects.toBe(superseded)

  expect(await readFile(file, 'utf8')).toBe('old')
  expect(await readdir(folder)).toEqual(['state.json'])
})

/** Lets the next attempts fail with these codes, and the ones after them succeed. */
function failToReplace(...codes: string[]) {
  // The replacer outlives a test, so codes left over would otherwise fail the writes of a later
  // one.
  onTestFinished(() => setFileReplacer({ replace: rename }))
  setFileReplacer({
    async replace(temporary, target) {
      // Once the list is empty, `shift` gives undefined and the real rename runs.
      const code = codes.shift()
      if (code) throw Object.assign(new Error(`${code}: refused`), { code })
      await rename(temporary, target)
    },
  })
}
