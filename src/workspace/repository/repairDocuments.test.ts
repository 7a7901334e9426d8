/*
 * Tests repairs that rewrite the raw text of documents, and the undo that takes back what is
 * unchanged and keeps later edits. Repairs go in as a path, the expected revision and a function
 * from old text to new; the mutations that come out are then undone or verified.
 */
import { expect, test } from 'vitest'
import { openMemory } from '../../../test/support/openMemory.ts'
import { replaceLinks } from '../../shared/memory/replaceLinks.ts'

/**
 * The second colon makes the front matter invalid YAML, so the link has to change without parsing
 * and writing it anew.
 */
const broken = '---\ntitle: Acme: the deal # ours\n---\n\nWith [[Acme]].'
/**
 * A byte order mark, CRLF, a leading zero and a comment would be lost if the front matter were
 * written anew. The link in backticks is code and stays.
 */
const table =
  '\ufeff---\r\nphone: 0301234567 # home\r\nprojects: [Acme]\r\n---\r\n| [[Acme]] | `[[Acme]]` |\r\n'

test('links change in many files at once, and nothing else in them does', async () => {
  const { memory, read, write } = await openMemory({
    'A.md': broken,
    'B.md': table,
    'C.md': 'None',
  })
  const repairs = ['A.md', 'B.md', 'C.md'].map((path) => ({
    path,
    expectedRevision: memory.snapshot().find((document) => document.path === path)!.revision,
    renew: (text: string) =>
      replaceLinks(text, (target) => (target === 'Acme' ? 'Firms/Acme' : target)),
  }))
  const mutations = await memory.repairTexts(repairs)
  // C.md has no link, so its text stays the same and it gives no mutation.
  expect(mutations).toHaveLength(2)
  expect(await read('A.md')).toBe(broken.replace('[[Acme]]', '[[Firms/Acme|Acme]]'))
  // In a table the pipe before the alias is escaped, or it would end the cell.
  expect(await read('B.md')).toBe(
    table.replace('[Acme]', '[Firms/Acme]').replace('[[Acme]] |', '[[Firms/Acme\\|Acme]] |'),
  )
  expect((await memory.readByPath('A.md')).links).toEqual(['Firms/Acme'])

  // One is edited since, and keeps that; the other goes back, whichever comes first.
  await write('A.md', 'Edited')
  const tokens = mutations.map(({ undoToken }) => undoToken!)
  expect(await memory.undoUnchanged(tokens)).toMatchObject({ kept: ['A.md'], mutations: [{}] })
  expect([await read('A.md'), await read('B.md')]).toEqual(['Edited', table])
  expect(memory.snapshot().find(({ path }) => path === 'B.md')!.links).toEqual(['Acme'])
  // B.md is back already, so it is neither undone again nor told as kept.
  expect(await memory.undoUnchanged(tokens)).toMatchObject({ kept: ['A.md'], mutations: [] })
})

test('every kind of change is undone when it was made, and passed over when it was not', async () => {
  const { memory, read } = await openMemory({ 'A.md': 'A', 'B.md': 'B' })
  const [a, b] = [await memory.readByPath('A.md'), await memory.readByPath('B.md')]
  const prepared: string[] = []
  const journal = {
    prepare: ({ mutation }: { mutation: { mutationId: string } }) => {
      prepared.push(mutation.mutationId)
      // The fourth change is stopped before it is made, though its id has been noted.
      if (prepared.length > 3) throw new Error('Enough')
    },
    committed() {},
  }
  await memory.withMutationJournal(journal, async () => {
    await memory.move(a.id, 'Notes/A.md', a.revision)
    await memory.trash(b.id, b.revision)
    await memory.create({ kind: 'note', title: 'C', markdown: 'C', path: 'B.md' })
    await expect(memory.trash(a.id, a.revision)).rejects.toThrow('Enough')
  })
  // Newest first, as the new B.md must leave the path before the trashed one can return.
  const known = prepared.slice(0, 3).reverse()
  expect((await memory.undoUnchanged(known)).kept).toEqual([])
  expect([await read('A.md'), await read('B.md')]).toEqual(['A', 'B'])
})

test('a document that was given an id of its own still shows that change', async () => {
  const { memory } = await openMemory({ 'A.md': '---\nid: a\n---\nA' })
  const { revision: expectedRevision } = await memory.readByPath('A.md')
  // Changes the very id by which the document was known.
  const renew = (text: string) => text.replace('id: a', 'id: b')
  const [mutation] = await memory.repairTexts([{ path: 'A.md', expectedRevision, renew }])
  expect(await memory.verifyMutation(mutation!)).toBe('verified')
})
