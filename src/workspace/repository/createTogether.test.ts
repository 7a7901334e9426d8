/*
 * Checks that creating many documents together is all or nothing: with a hundred notes, with one
 * bad request among good ones, with no requests, and on a disk that runs full. After a refusal the
 * folder is looked at directly, since the index alone wouldn't show leftover files.
 */
import { mkdir, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { canMount, mountUntilTestEnds } from '../../../test/support/mounts.ts'
import { openMemory } from '../../../test/support/openMemory.ts'

/**
 * Notes 0 to 9 have 4,000 bytes of text each and the other ninety 6,000, about 580,000 bytes in
 * all.
 */
const notes = Array.from({ length: 100 }, (_, index) => ({
  kind: 'note' as const,
  title: `Note ${index}`,
  path: `Tasks/Note ${index}.md`,
  markdown: `${index} `.repeat(2000),
}))

test('many documents are created together, and each can be taken back', async () => {
  const { memory } = await openMemory()
  const mutations = await memory.createTogether(notes)
  expect(mutations.map(({ affectedPaths }) => affectedPaths)).toEqual(
    notes.map(({ path }) => [path]),
  )
  expect(await memory.search({ text: 'Note 99' })).not.toHaveLength(0)
  await memory.undoBatch(mutations.map(({ undoToken }) => undoToken!))
  expect(memory.snapshot().filter(({ path }) => path.startsWith('Tasks/'))).toEqual([])
})

test.each([
  ['a path that another one has, too', { path: 'tasks/NOTE 1.md' }],
  ['a path that is taken', { path: 'Plan.md' }],
  ['an id that is taken', { documentId: 'plan' }],
])('none is created when one has %s', async (_, wrong) => {
  const { memory, root } = await openMemory({ 'Plan.md': '---\nid: plan\n---\n\nPlan' })
  // The sixth request is the wrong one, so five good ones stand before it. Not even their folder
  // may have been made.
  const creating = memory.createTogether([...notes.slice(0, 5), { ...notes[5]!, ...wrong }])
  await expect(creating).rejects.toMatchObject({ code: 'conflict' })
  expect(await readdir(join(root, 'vault'))).not.toContain('Tasks')
})

test('no documents leave no trace', async () => {
  const { memory, root } = await openMemory()
  const files = () => readdir(join(root, '.tav'), { recursive: true })
  const before = await files()
  expect(await memory.createTogether([])).toEqual([])
  expect(await files()).toEqual(before)
})

test.skipIf(!canMount())('a full disk gets none (needs the right to mount)', async () => {
  const { memory, root } = await openMemory()
  const disk = join(root, 'vault/Tasks')
  await mkdir(disk)
  // The 256 KiB are too few for all hundred notes, but hold the 40,000 bytes of the first ten,
  // which must succeed once the failed attempt has freed its space.
  mountUntilTestEnds(['-t', 'tmpfs', '-o', 'size=256k', 'tmpfs', disk], disk)
  await expect(memory.createTogether(notes)).rejects.toMatchObject({ code: 'ENOSPC' })
  expect(await readdir(disk)).toEqual([])
  expect(await memory.createTogether(notes.slice(0, 10))).toHaveLength(10)
})
