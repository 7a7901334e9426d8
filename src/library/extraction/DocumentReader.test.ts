/*
 * Runs the reader against the real worker process and counts how often one is started. One test
 * lets a PDF use up the memory while another waits its turn; the other test sends the same slow
 * mail to several readers, which share the file that remembers endings.
 */
import { execFileSync } from 'node:child_process'
import { writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeEndlessPdf, makePdf } from '../../../test/documents/makePdf.ts'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { Services } from '../../platform/system/Services.ts'
import { DocumentReader } from './DocumentReader.ts'

async function openReader() {
  // The services take the worker from `dist`, so it has to be built before a reader can start.
  execFileSync(process.execPath, ['scripts/build.js'])
  const folder = await makeTestFolder()
  const services = new Services(resolve('dist'))
  // The spy still starts real processes; it only counts them.
  const fork = vi.spyOn(services, 'fork')
  const start = (timeLimitMs?: number) => {
    // All readers of a test use the same file, so a count of endings outlives the reader that
    // wrote it.
    const reader = new DocumentReader(services, join(folder, 'reader.json'), timeLimitMs)
    onTestFinished(() => reader.dispose())
    return reader
  }
  return { folder, start, starts: () => fork.mock.calls.length }
}

const limits = { maximumPages: 2, maximumBytes: 1_000_000 }

test('a PDF becomes a picture of each page, and one that takes all memory ends only its reader', async () => {
  const { start, starts } = await openReader()
  const reader = start()
  // Both are asked for at once but read in turn. The first ends its process, so the second needs a
  // new one, which makes two starts.
  const [endless, pages] = await Promise.allSettled([
    reader.renderPdf('Endless.pdf', makeEndlessPdf(), limits),
    reader.renderPdf('Two.pdf', makePdf(['One', 'Two']), limits),
  ])
  const message = 'Endless.pdf could not be read. It may be damaged, or too large.'
  expect(endless).toMatchObject({ reason: { code: 'validation-failed', message } })
  // The first four bytes of any PNG file.
  const picture = expect.objectContaining({ 0: 0x89, 1: 0x50, 2: 0x4e, 3: 0x47 })
  expect(pages).toEqual({ status: 'fulfilled', value: [picture, picture] })
  expect(starts()).toBe(2)

  // Three pages, where the limits allow two.
  await expect(reader.renderPdf('Three.pdf', makePdf(['', '', '']), limits)).rejects.toThrow(
    'Import this PDF into the Library for analysis in smaller page batches.',
  )
  // An ordinary failure leaves the process alive, so its own message comes through instead of the
  // one about damage.
  await expect(reader.renderPdf('No.pdf', Buffer.from('%PDF-'), limits)).rejects.toThrow(
    /^The PDF could not be read: /,
  )
})

test('a document that has ended its reader twice is read again only when the user asks', async () => {
  const { folder, start, starts } = await openReader()
  const path = join(folder, 'Deep.eml')
  const request = { path, format: 'email', maximumCharacters: 1000 } as const
  // Would take hours.
  await writeFile(path, `Content-Type: text/html\n\n${'<b>'.repeat(5_000_000)}`)
  // A new reader has no process yet, so a reading costs one start and a refusal none. The limit of
  // 200 ms ends the reading soon.
  const startsToRead = async (unattended: boolean) => {
    const before = starts()
    await expect(start(200).readText({ ...request, unattended })).rejects.toThrow(
      'Deep.eml could not be read. It may be damaged, or too large.',
    )
    return starts() - before
  }
  // The count goes from 0 to 1 and then to 2. The third unattended call finds 2 and is refused
  // before any process starts, while the attended one ignores the count.
  expect(await startsToRead(true)).toBe(1)
  expect(await startsToRead(true)).toBe(1)
  expect(await startsToRead(true)).toBe(0)
  expect(await startsToRead(false)).toBe(1)

  // Size and time of change are part of a document's identity, so the mended file begins at zero,
  // even unattended.
  await writeFile(path, 'Subject: Mended\n\nHello')
  const { pieces } = await start().readText({ ...request, unattended: true })
  expect(pieces).toMatchObject([{ text: 'Subject: Mended\n\nHello' }])
})
