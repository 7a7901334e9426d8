/*
 * Runs the reader against real temporary files: its answers for present, unchanged, empty and
 * missing files, the size limit, and a read that hangs. The last test depends on order: the clock
 * is faked before the reads start, and the pipe gets its writer only after the refusals were seen.
 */
import { execFileSync } from 'node:child_process'
import { rm, truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeTestFolder } from '../../../../test/support/makeTestFolder.ts'
import { RequiredFileReader } from './RequiredFileReader.ts'
import { WorkerFileReader } from './WorkerFileReader.ts'

const unavailable = { reason: 'storage-unavailable' }

test('reads whole texts, also of a file that stays the same, and tells a missing one', async () => {
  const file = join(await makeTestFolder(), 'state.json')
  const reader = openReader({ advisory: true, timeLimitMs: 20_000 })
  expect(await reader.read(file)).toBeUndefined()

  // 200,000 bytes in UTF-8, so the thread needs at least four reads of up to 64 KiB.
  const text = 'ü'.repeat(100_000)
  await writeFile(file, text)
  expect(await reader.read(file)).toBe(text)
  // The revision is the same, so the thread sends no text and the reader returns the remembered
  // one.
  expect(await reader.read(file)).toBe(text)
  await writeFile(file, '')
  expect(await reader.read(file)).toBe('')

  await rm(file)
  const required = new RequiredFileReader()
  onTestFinished(() => required.close())
  await expect(required.read(file)).rejects.toMatchObject(unavailable)
})

test('a file above 32 MiB is unavailable, never cut', async () => {
  const file = join(await makeTestFolder(), 'large')
  const limit = 32 * 1024 * 1024
  const reader = openReader({ timeLimitMs: 20_000 })
  await writeFile(file, '')
  // Growing a file this way fills it with zero bytes, each decoding to one character, so length
  // equals bytes.
  await truncate(file, limit)
  expect(await reader.read(file)).toHaveLength(limit)
  await truncate(file, limit + 1)
  await expect(reader.read(file)).rejects.toMatchObject(unavailable)
})

test.skipIf(process.platform === 'win32')(
  'a drive that hangs costs no more than the time limit',
  async () => {
    const folder = await makeTestFolder()
    const [hanging, healthy] = [join(folder, 'hanging'), join(folder, 'healthy')]
    // Opening a pipe waits until somebody writes to it, as a dead network drive does.
    execFileSync('mkfifo', [hanging])
    await writeFile(healthy, 'text')
    const reader = openReader()
    // Starting a thread may take seconds on a busy computer: only this clock ends a read here.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    onTestFinished(() => void vi.useRealTimers())

    // The second read shares the flight of the first; the third names another file and is refused
    // at once.
    const reads = [reader.read(hanging), reader.read(hanging), reader.read(healthy)]
    // Handlers are attached before the clock moves, so no rejection goes unhandled.
    const unavailableReads = reads.map((read) => expect(read).rejects.toMatchObject(unavailable))
    vi.advanceTimersByTime(5000)
    await Promise.all(unavailableReads)
    // The thread still hangs, and no second one may join it.
    await expect(reader.read(healthy)).rejects.toMatchObject(unavailable)

    // A writer lets the thread's open return; its answer then clears the flight, which the poll
    // waits for.
    await writeFile(hanging, 'the drive is back')
    const readAgain = () => reader.read(healthy).catch(() => 'unavailable')
    await expect.poll(readAgain).toBe('text')
    reader.close()
    await expect(reader.read(healthy)).rejects.toMatchObject(unavailable)
  },
)

function openReader(options?: ConstructorParameters<typeof WorkerFileReader>[0]) {
  const reader = new WorkerFileReader(options)
  onTestFinished(() => reader.close())
  return reader
}
