/*
 * Tests the trash on real files in a temporary memory: when entries expire, whether documents with
 * awkward names survive every kind of undo, and what happens when the index can't be written. The
 * tests reach into the product folder to age records or to block a path, then go on through the
 * memory's own methods.
 */
import { readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openMemory } from '../../../test/support/openMemory.ts'

test('trash is deleted for good once its time is over, and not a moment before', async () => {
  const { memory, root } = await openMemory({ 'Old.md': 'Old', 'Young.md': 'Young' })
  const [old, young] = await Promise.all(
    ['Old.md', 'Young.md'].map(async (path) => {
      const { id, revision } = await memory.readByPath(path)
      return (await memory.trash(id, revision)).undoToken!
    }),
  )
  // Backdates an entry by rewriting only its trashedAt, so no test has to wait or replace the
  // clock.
  const setAge = async (token: string, age: number) => {
    const file = join(root, '.tav/trash', token, 'record.json')
    const record = JSON.parse(await readFile(file, 'utf8'))
    const trashedAt = new Date(Date.now() - age).toISOString()
    await writeFile(file, JSON.stringify({ ...record, trashedAt }))
  }
  const thirtyDays = 30 * 86_400_000
  await setAge(old!, thirtyDays)
  // Exactly thirty days already counts as expired. The young entry is one minute short, which
  // leaves the test that long to run before it would expire, too.
  await setAge(young!, thirtyDays - 60_000)
  expect(await memory.verifyTrashRetention(30)).toBe(false)
  expect(await memory.purgeExpiredTrash(30)).toBe(1)
  expect(await memory.verifyTrashRetention(30)).toBe(true)
  await expect(memory.undo(old!)).rejects.toMatchObject({ code: 'not-found' })
  await memory.undo(young!)
  expect((await memory.readByPath('Young.md')).markdown).toBe('Young')

  // A restored backup comes without the empty folder.
  await rm(join(root, '.tav/trash'), { recursive: true })
  expect(await memory.purgeExpiredTrash(30)).toBe(0)
  expect(await memory.verifyTrashRetention(30)).toBe(true)
})

// The long name has 84 characters of three bytes each in UTF-8, and ".md" adds three: 252 + 3 =
// 255 bytes, the usual limit for one file name.
test.each([
  { name: 'that Windows refuses', path: 'What now?.md' },
  { name: 'as long as a name can be', path: `${'会'.repeat(84)}.md` },
])(
  'a document with a name $name can be changed, and comes back from everywhere',
  async ({ path }) => {
    const { memory, read } = await openMemory({ [path]: 'Text' })
    const { id, revision } = await memory.readByPath(path)
    const tokens = [(await memory.append(id, 'More', revision)).undoToken!]
    const current = await memory.read(id)
    tokens.push((await memory.move(id, 'Moved.md', current.revision)).undoToken!)
    // The revision is a hash of the text, and a move leaves the text alone, so the one read before
    // the move still holds.
    tokens.push((await memory.trash(id, current.revision)).undoToken!)
    // Last change first, for each undo expects the document where its own change left it: out of
    // the trash, back from Moved.md, then without the added text.
    for (const token of tokens.reverse()) await memory.undo(token)
    expect(await read(path)).toBe('Text')
  },
)

test('a saved change succeeds, and can be undone, when only the index cannot be written', async () => {
  const { memory, root } = await openMemory({ 'Plan.md': 'A plan' })
  const { id, revision } = await memory.readByPath('Plan.md')
  const indexes = join(root, '.tav/indexes')
  // A plain file where the folder was makes writes below that path fail.
  await rename(indexes, `${indexes}-away`)
  await writeFile(indexes, 'No folder')
  const { undoToken } = await memory.trash(id, revision)
  expect(await memory.search({ text: 'plan' })).not.toContainEqual(expect.objectContaining({ id }))
  await memory.undo(undoToken!)
  expect((await memory.read(id)).revision).toBe(revision)
})
