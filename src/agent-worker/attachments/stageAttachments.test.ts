/*
 * Checks staging against the real file system. Each test gets its own folder, whose `temporary`
 * subfolder takes the place of the system's temporary folder, so listing it shows exactly what
 * staging has left there. The tests cover the names, content and permissions of the copies, the
 * cleanup after a failed or stopped copy, and the file names made from labels.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type RunAttachment, runAttachmentSchema } from '../../shared/records/runRequests.ts'
import { stageAttachments, stagedAttachmentName } from './stageAttachments.ts'

let folder: string

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'attachments-'))
  await mkdir(join(folder, 'temporary'))
  // `tmpdir()` reads the environment at each call, TMPDIR on POSIX systems and TEMP on Windows, so
  // both are set.
  vi.stubEnv('TMPDIR', join(folder, 'temporary'))
  vi.stubEnv('TEMP', join(folder, 'temporary'))
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true, force: true })
})

const attach = (fields: Partial<RunAttachment>) =>
  runAttachmentSchema.parse({
    id: 'a',
    kind: 'file',
    label: 'a',
    detail: 'a',
    content: '',
    ...fields,
  })

/**
 * The mask drops the bits for the file type, which `stat` reports in the same number: 0o100400
 * becomes 0o400.
 */
const permissions = async (path: string) => (await stat(path)).mode & 0o777
const staged = () => readdir(join(folder, 'temporary'))

test('files become private read-only copies; other attachments need no folder', async () => {
  // The source lies beside `temporary`, not in it, so `staged` does not count it.
  const film = join(folder, 'source')
  await writeFile(film, 'pictures')
  const text = attach({ content: 'Hello' })
  expect(await stageAttachments([text])).toBeNull()
  expect(await staged()).toEqual([])

  const video = { encoding: 'path', mediaType: 'video/mp4', content: film } as const
  // The same file twice, under one id.
  const films = [1, 2].map(() => attach({ ...video, label: 'Launch film' }))
  const attachments = await stageAttachments([text, ...films])
  const { directory, paths, allowedPaths } = attachments!
  expect(dirname(directory)).toBe(join(folder, 'temporary'))
  expect(basename(directory)).toMatch(/^tav-agent-media-/)
  // Both films keep an entry despite their shared id, since the map goes by object. The numbers
  // start at 01 although a text comes first, because only path attachments are counted.
  expect(films.map((film) => paths.get(film))).toEqual([
    join(directory, '01-Launch-film.mp4'),
    join(directory, '02-Launch-film.mp4'),
  ])
  expect([...allowedPaths]).toEqual([...paths.values()])
  for (const path of allowedPaths) expect(await readFile(path, 'utf8')).toBe('pictures')
  // Windows does not keep these permission bits.
  if (process.platform !== 'win32') {
    expect(await permissions(directory)).toBe(0o700)
    for (const path of allowedPaths) expect(await permissions(path)).toBe(0o400)
  }
})

test('nothing is left behind when a file cannot be copied', async () => {
  await writeFile(join(folder, 'present'), 'text')
  // The order matters: one copy already exists when the second file fails, so the cleanup has
  // something to remove.
  const files = ['present', 'missing'].map((name) =>
    attach({ id: name, encoding: 'path', content: join(folder, name) }),
  )
  await expect(stageAttachments(files)).rejects.toThrow(/ENOENT/)
  expect(await staged()).toEqual([])
})

test.skipIf(process.platform === 'win32')('a stop ends a copy that takes long', async () => {
  const stop = new AbortController()
  // This device never runs out of bytes, so the copy can end only through the signal.
  const endless = attach({ encoding: 'path', content: '/dev/zero' })
  const copied = stageAttachments([endless], stop.signal)
  // Waits until the folder exists, so that the stop meets staging already under way.
  await expect.poll(staged).toHaveLength(1)
  stop.abort()
  await expect(copied).rejects.toThrow('aborted')
  expect(await staged()).toEqual([])
})

test.each([
  ['Q3 Board Deck (final).MP4', 'video/mp4', 0, '01-Q3-Board-Deck-final.mp4'],
  ['voice memo', 'audio/mpeg', 2, '03-voice-memo.mp3'],
  ['????.wav', 'audio/wav', 0, '01-attachment.wav'],
  ['Notes/../.hidden', 'text/plain', 9, '10-hidden.bin'],
  // Its "extension" would make a name that no file system takes.
  [`Dr. ${'年'.repeat(200)}`, 'image/tiff', 0, '01-Dr.tiff'],
])('the copy of %s', (label, mediaType, index, name) => {
  // The index counts from zero, so 2 gives `03`. `Notes/../.hidden` is cut to `.hidden`, which has
  // no extension of its own; its leading dot goes and the unlisted type adds `.bin`.
  expect(stagedAttachmentName(label, mediaType, index)).toBe(name)
})
