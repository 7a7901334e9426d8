import { chmod, mkdir, rename, rm, rmdir, symlink, truncate, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { openMemory } from '../../../test/support/openMemory.ts'
import { readDocumentText } from '../../document-worker/readDocumentText.ts'
import { OfficeTextExtractor } from '../../library/extraction/OfficeTextExtractor.ts'
import { folderAround } from '../../shared/node/folderAround.ts'
import { AttachmentRegistry } from './AttachmentRegistry.ts'
import { Thumbnails } from './Thumbnails.ts'

/**
 * Eight bytes of PNG signature and one more: enough for checks that look at how a file starts, and
 * the reason for the "9 B" expected below.
 */
const png = Buffer.from('89504e470d0a1a0a00', 'hex')

/**
 * Given documents fill the memory; without them the tests work with files alone.
 */
async function openRegistry(documents?: Record<string, string>) {
  const folder = await makeTestFolder()
  const { memory } = await openMemory(documents)
  const registry = new AttachmentRegistry({
    memory,
    officeText: new OfficeTextExtractor({ readText: readDocumentText }),
    thumbnails: new Thumbnails({
      // With nothing from the desktop, pictures fall through to resize, which gives the same 96 by
      // 72 answer for any input, and other files get no thumbnail.
      fileThumbnail: async () => null,
      resize: async () => ({ bytes: png, width: 96, height: 72 }),
    }),
  })
  const write = async (name: string, content: string | Buffer, size?: number) => {
    const path = join(folder, name)
    await mkdir(dirname(path), { recursive: true })
    await writeFile(path, content)
    // Truncating to more than was written pads the file with zero bytes, so a file of 25 MB needs
    // no such buffer here. The start stays as written and is still recognized.
    if (size !== undefined) await truncate(path, size)
    return path
  }
  // One path gives one attachment or an error, so the first element is there.
  const attach = async (path: string) => (await registry.registerPaths([path]))[0]!
  return { folder, memory, registry, write, attach }
}

test('each kind of file reaches the model in the form that it takes', async () => {
  const { registry, write, attach } = await openRegistry()
  // Name, content, the detail shown to the user, and part of what the model gets. Sizes count
  // bytes, not letters: "Grüße" has five letters but takes 7 B in UTF-8, and "Windows" with its
  // byte order mark is 8 units of two bytes, so 16 B. The two files that start with "OggS" differ
  // in name alone, and that decides between audio and video.
  const files: [string, string | Buffer, string, object][] = [
    ['notes', 'Grüße', 'File · 7 B', { content: 'Grüße' }],
    ['BMW.csv', 'BMW;Audi;Opel;Seat', 'CSV file · 18 B', { content: 'BMW;Audi;Opel;Seat' }],
    ['old.txt', Buffer.from('\ufeffWindows', 'utf16le'), 'TXT file · 16 B', { content: 'Windows' }],
    ['a.PNG', png, 'Image · 9 B', { content: png.toString('base64'), mediaType: 'image/png' }],
    ['b.pdf', '%PDF-1', 'PDF document · 6 B', { encoding: 'base64', mediaType: 'application/pdf' }],
    ['c.ogg', 'OggS', 'Audio · 4 B', { encoding: 'path', mediaType: 'audio/ogg' }],
    ['c.webm', 'OggS', 'Video · 4 B', { encoding: 'path', mediaType: 'video/webm' }],
    ['d.mov', '\0\0\0\0ftypqt  ', 'Video · 12 B', { mediaType: 'video/quicktime' }],
    [
      'e.eml',
      'Subject: Lunch\n\nAt noon?',
      'Email message · 24 B',
      { content: 'Extracted email text from e.eml.\n\nSubject: Lunch\n\nAt noon?' },
    ],
  ]
  for (const [name, content, detail, expected] of files) {
    const attachment = await attach(await write(name, content))
    expect(attachment).toMatchObject({ kind: 'file', label: name, detail })
    // What is resolved carries the fields of the reference along with the content, so both are
    // expected in one object.
    expect(await registry.resolve([attachment])).toMatchObject([{ ...attachment, ...expected }])
  }

  // Each "ü" takes two bytes, so the file has 400,000. The first 240,000 are read, which leaves
  // 120,000 letters and sets the truncated flag.
  const long = await attach(await write('long.md', 'ü'.repeat(200_000)))
  expect(long.detail).toBe('MD file · 400.0 KB')
  expect(await registry.resolve([long])).toMatchObject([
    { content: 'ü'.repeat(120_000), truncated: true },
  ])
})

// Each refusal comes from a different check: a name that is not for text, binary content behind a
// name without extension, a media name without such content, and sizes one byte above the limit.
// Rows without content hold a single "x".
test.each([
  { name: 'a.exe', message: 'a.exe is not a supported document or media file.' },
  { name: 'program', content: 'ELF\0', message: 'program is not a supported document' },
  { name: 'photo.heic', content: '\0\0\0\0ftypheic', message: 'photo.heic is not a supported' },
  { name: 'a.pdf', message: 'a.pdf does not contain a recognized pdf file payload.' },
  {
    name: 'a.png',
    content: png,
    size: 10_000_001,
    message: 'a.png is larger than the 10 MB document attachment limit.',
  },
  {
    name: 'a.docx',
    size: 25_000_001,
    message: 'a.docx is larger than the 25 MB office-document limit.',
  },
])('$name is refused when it is attached', async ({ name, content = 'x', size, message }) => {
  const { write, attach } = await openRegistry()
  await expect(attach(await write(name, content, size))).rejects.toThrow(message)
})

// Four things must stay out: what lies in node_modules, a binary file without extension, a link
// that leads out of the folder, and the file beside the folder to which it leads. The texts come
// sorted by path, not in the order in which they were written.
test('a folder gives its readable texts, as many as a message bears', async () => {
  const { folder, registry, write, attach } = await openRegistry()
  await write('trip/b.txt', 'Second')
  await write('trip/a/plan.md', 'First')
  await write('trip/node_modules/x.js', 'No')
  await write('trip/run', 'ELF\0')
  await write('secret.txt', 'No')
  await symlink(join(folder, 'secret.txt'), join(folder, 'trip/link.txt'))
  const trip = await attach(join(folder, 'trip'))
  expect(trip).toMatchObject({ kind: 'folder', detail: 'Folder · for this conversation' })
  expect(await registry.resolve([trip])).toMatchObject([
    {
      content:
        'Files from folder: trip. Included 2 readable files.\n\n--- a/plan.md ---\nFirst\n\n--- b.txt ---\nSecond',
      truncated: false,
    },
  ])

  // Ten files more than the 50 that are included, so that the note on omitted content appears.
  for (let n = 0; n < 60; n++) await write(`many/${n}.txt`, 'x')
  const [many] = await registry.resolve([await attach(join(folder, 'many'))])
  expect(many!.content).toMatch(
    /^[^.]+\. Included 50 readable files; additional content was omitted\./,
  )
})

test.skipIf(process.platform !== 'linux')(
  'a folder that nobody can read keeps no other text back',
  async () => {
    const { folder, registry, write, attach } = await openRegistry()
    await write('trip/plan.md', 'Plan')
    // Named by an old system: no text stands for these bytes, so it is listed and can't be opened.
    const closed = Buffer.from(`${folder}/trip/caf\xe9`, 'latin1')
    // A string would be encoded as UTF-8 and give another name, so the path is passed as bytes.
    await mkdir(closed)
    // The text form of the name does not lead back to this folder, so it is removed through the
    // same bytes.
    onTestFinished(() => rmdir(closed))
    const path = join(folder, 'trip')
    const attached = await attach(path)
    const [trip] = await registry.resolve([attached])
    // The count covers the texts that were read; the closed folder shows in the note on omitted
    // content alone.
    expect(trip!.content).toBe(
      'Files from folder: trip. Included 1 readable files; additional content was omitted.\n\n--- plan.md ---\nPlan',
    )

    // When it is the attached folder itself, the user must hear that nothing of it goes along.
    await chmod(path, 0)
    // Gives the rights back, since a folder with mode 0 could not be emptied by an ordinary user.
    onTestFinished(() => chmod(path, 0o700))
    if (process.getuid?.() === 0) {
      // Nothing is closed for the system's administrator.
      process.seteuid!(65_534)
      // Just the effective user was changed. The real one is still the administrator, which is why
      // the way back is allowed.
      onTestFinished(() => process.seteuid!(0))
    }
    // The registry turns a failed look at the path into "no longer available", so EACCES shows
    // that the error came from reading the folder and was passed on.
    await expect(registry.resolve([attached])).rejects.toThrow('EACCES')
  },
)

test('only what the user has chosen is read, and only while it is there', async () => {
  const { folder, registry, write, attach } = await openRegistry()
  const path = await write('plan.txt', 'Plan')
  const plan = await attach(path)
  const trip = await attach(dirname(await write('trip/a.txt', 'x')))
  // A file opens the folder around it, a folder opens itself, and the plan that is named twice
  // gives one root.
  expect(registry.authorizedRoots([plan, trip, plan])).toEqual([
    folderAround(join(folder, 'plan.txt')),
    join(folder, 'trip'),
  ])

  // The old path still leads to a readable file with the same content, but now through a link.
  // Comparing the real path is what notices this; a mere check that the file exists would not.
  await rename(path, join(folder, 'secret.txt'))
  await symlink(join(folder, 'secret.txt'), path)
  await expect(registry.resolve([plan])).rejects.toThrow('plan.txt is no longer available.')
  await rm(path)
  await expect(registry.resolve([plan])).rejects.toThrow('plan.txt is no longer available.')

  // The unknown id is not counted.
  expect(registry.release([plan.id, 'unknown'])).toBe(1)
  await expect(registry.resolve([plan])).rejects.toThrow('One of the attached items expired.')
  // The id is still registered, but the kind in the reference has to agree as well.
  await expect(registry.resolve([{ ...trip, kind: 'file' }])).rejects.toThrow('expired')
  await expect(registry.registerPaths([path])).rejects.toThrow('no longer available')
})

test('a message carries memories and pasted images, and only so much', async () => {
  const { memory, registry, write, attach } = await openRegistry({
    'Notes/Lunch.md': '---\ntype: note\n---\nAt noon',
  })
  const [document] = await memory.list('note')
  const { id, title, path } = document!
  // The label and detail in the reference are made up, and the title and path of the document
  // replace them. The properties come as JSON between the dashes, not as the YAML that was
  // written.
  expect(await registry.resolve([{ id, kind: 'memory', label: 'x', detail: 'x' }])).toMatchObject([
    {
      label: title,
      detail: path,
      content: expect.stringMatching(/^---\n\{\n {2}".*\n---\n.*At noon/s),
    },
  ])

  const image = { mediaType: 'image/png' as const, bytes: png }
  const pasted = await registry.registerClipboardImages([image, image])
  expect(pasted.map(({ label }) => label)).toEqual(['Pasted image 1.png', 'Pasted image 2.png'])
  expect(pasted[0]!.thumbnail).toMatchObject({ width: 96, height: 72 })
  // The empty object matches whatever the first picture gives; the second one is compared.
  expect(await registry.resolve(pasted)).toMatchObject([{}, { content: png.toString('base64') }])
  await expect(
    registry.registerClipboardImages([{ ...image, bytes: Buffer.from('GIF8') }]),
  ).rejects.toThrow('The clipboard image could not be read as a PNG.')

  // Each picture is within the limit for one file. As base64 each takes 6,666,668 bytes, together
  // 13,333,336, which is more than the 12,000,000 for a message.
  const large = [
    await attach(await write('1.png', png, 5_000_000)),
    await attach(await write('2.png', png, 5_000_000)),
  ]
  await expect(registry.resolve(large)).rejects.toThrow('too large for one message')
})
