/*
 * Tests that a change which must not happen fails with the right code and leaves the files as they
 * were. Most cases run in one table against the same small vault with links that lead out of it;
 * contents takes a picture of the files before and after. The rest cover undo data that cannot be
 * written or is damaged, a vault that is itself a link, and text that is not UTF-8.
 */
import { lstat, mkdir, readdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { openMemory } from '../../../test/support/openMemory.ts'
import type { MemoryRepository } from './MemoryRepository.ts'

/**
 * In Latin-1 é is the single byte E9, which is not valid UTF-8 before a space. Decoding and
 * writing it again would change the file.
 */
const latin1 = Buffer.from('Caf\xe9 au lait', 'latin1')

/** Files by their paths, to show that a refused change left all of them alone. */
async function contents(folder: string) {
  const entries = await readdir(folder, { recursive: true })
  const files: [string, string][] = []
  for (const path of entries.sort()) {
    // lstat does not follow links, so a link is left out instead of being read as its target.
    const entry = await lstat(join(folder, path))
    // Latin-1 gives one character for each byte, so comparing the strings compares the bytes.
    if (entry.isFile()) files.push([path, await readFile(join(folder, path), 'latin1')])
  }
  return files
}

const note = { kind: 'note', title: 'New', markdown: 'Text' } as const

test.each<{ name: string; code: string; change: (memory: MemoryRepository) => Promise<unknown> }>([
  {
    name: 'a path that climbs out',
    code: 'invalid-path',
    // One step up leaves Notes, the second leaves the vault.
    change: (memory) => memory.create({ ...note, path: 'Notes/../../New.md' }),
  },
  {
    name: 'a folder that is a link out',
    code: 'invalid-path',
    change: (memory) => memory.create({ ...note, path: 'Elsewhere/New.md' }),
  },
  {
    name: 'a document that is a link out',
    code: 'invalid-path',
    change: (memory) => memory.readByPath('Link.md'),
  },
  {
    name: 'the system’s own folder',
    code: 'invalid-path',
    change: (memory) => memory.create({ ...note, path: '.tav/New.md' }),
  },
  {
    name: 'a file that would be no memory',
    code: 'invalid-path',
    change: (memory) => move(memory, 'Plan.md', 'Notes/Plan.txt'),
  },
  {
    name: 'a new document that differs from another in letter case alone',
    code: 'conflict',
    // Notes/Tea.md exists, and both paths have the key notes/tea.md.
    change: (memory) => memory.create({ ...note, path: 'notes/TEA.md' }),
  },
  {
    name: 'a move onto another document',
    code: 'conflict',
    change: (memory) => move(memory, 'Plan.md', 'Notes/Tea.md'),
  },
  {
    name: 'a change of text in another encoding',
    code: 'validation-failed',
    change: (memory) => append(memory, 'Coffee.md'),
  },
  {
    name: 'a change of front matter that can be read only in part',
    code: 'validation-failed',
    change: (memory) => append(memory, 'Broken.md'),
  },
  {
    name: 'a change of an older version',
    code: 'conflict',
    change: async (memory) => {
      const { id } = await memory.readByPath('Plan.md')
      await memory.append(id, 'More', '0'.repeat(64))
    },
  },
  {
    name: 'an id that another document has',
    code: 'conflict',
    change: (memory) => memory.create({ ...note, documentId: 'plan' }),
  },
])('refuses $name and changes nothing', async ({ code, change }) => {
  const { memory, root } = await openMemory({
    'Notes/Tea.md': 'Tea',
    'Plan.md': '---\nid: plan\n---\n\nPlan',
    'Coffee.md': latin1,
    'Broken.md': '---\ntitle: "Broken\nphone: 123\n---\n\nText',
  })
  // Lies beside the workspace, in the folder that is compared below, so a write through a link
  // would show.
  const outside = join(dirname(root), 'outside')
  await mkdir(outside)
  await writeFile(join(outside, 'Secret.md'), 'Secret')
  await symlink(outside, join(root, 'vault/Elsewhere'))
  await symlink(join(outside, 'Secret.md'), join(root, 'vault/Link.md'))
  // Taken after the links are made, and of the parent folder, to cover what lies outside the
  // workspace too.
  const before = await contents(dirname(root))
  await expect(change(memory)).rejects.toMatchObject({ name: 'ProductError', code })
  expect(await contents(dirname(root))).toEqual(before)
})

test.each(['history/mutations', 'history/content'])(
  'what could not be undone for want of .tav/%s is not changed',
  async (folder) => {
    const { memory, root } = await openMemory({ 'Plan.md': 'A plan' })
    await rm(join(root, '.tav', folder), { recursive: true, force: true })
    await mkdir(join(root, '.tav/history'), { recursive: true })
    // A file in place of the folder makes each write below it fail.
    await writeFile(join(root, '.tav', folder), 'No folder')
    const before = await contents(join(root, 'vault'))
    await expect(append(memory, 'Plan.md')).rejects.toThrow()
    // The append is tried with either folder blocked, the other changes only when the records of
    // mutations cannot be written.
    if (folder === 'history/mutations') {
      await expect(memory.create(note)).rejects.toThrow()
      await expect(move(memory, 'Plan.md', 'Moved.md')).rejects.toThrow()
      const { id, revision } = await memory.readByPath('Plan.md')
      await expect(memory.trash(id, revision)).rejects.toThrow()
    }
    expect(await contents(join(root, 'vault'))).toEqual(before)
  },
)

test('a damaged copy of a text is replaced when the text itself is at hand', async () => {
  const { memory, root, read } = await openMemory({ 'Plan.md': 'A plan' })
  const { revision } = await memory.readByPath('Plan.md')
  const copies = join(root, '.tav/history/content')
  await mkdir(copies, { recursive: true })
  // Copies are named by the revision of their text. This one has the right name and the wrong
  // text, so the append must not take its presence as enough, or the undo would have no good text
  // to return to.
  await writeFile(join(copies, `${revision}.md`), 'Damaged')
  const { undoToken } = await append(memory, 'Plan.md')
  await memory.undo(undoToken!)
  expect(await read('Plan.md')).toBe('A plan')
})

test('refuses a workspace whose memory lies elsewhere: its backups would be without it', async () => {
  const { root, openAgain } = await openMemory()
  const elsewhere = join(dirname(root), 'elsewhere')
  await rename(join(root, 'vault'), elsewhere)
  // On Windows a junction needs no special rights, but an absolute target; other systems ignore
  // the type.
  await symlink(elsewhere, join(root, 'vault'), 'junction')
  await expect(openAgain()).rejects.toMatchObject({ code: 'invalid-path' })
})

test('a document in another encoding survives the trash byte by byte', async () => {
  const { memory, root } = await openMemory({ 'Coffee.md': latin1 })
  const { id, revision } = await memory.readByPath('Coffee.md')
  const { undoToken } = await memory.trash(id, revision)
  await memory.undo(undoToken!)
  // Read without an encoding, so that bytes are compared.
  expect(await readFile(join(root, 'vault/Coffee.md'))).toEqual(latin1)
})

/**
 * Reads the present revision first, so a refusal comes from the destination and not from an
 * outdated version.
 */
async function move(memory: MemoryRepository, path: string, destination: string) {
  const { id, revision } = await memory.readByPath(path)
  await memory.move(id, destination, revision)
}

async function append(memory: MemoryRepository, path: string) {
  const { id, revision } = await memory.readByPath(path)
  return memory.append(id, 'More', revision)
}
