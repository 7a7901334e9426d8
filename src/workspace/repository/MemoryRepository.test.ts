/*
 * Takes one document through its whole life in an opened memory, collecting each change's undo
 * token and resulting revision, then walks the tokens backwards to the start.
 */
import { expect, test } from 'vitest'
import { openMemory } from '../../../test/support/openMemory.ts'

test('a document is created, changed, moved, trashed and restored, and every step undone', async () => {
  const { memory, read } = await openMemory()
  const created = await memory.create({ kind: 'person', title: 'Ada Lovelace', markdown: 'First.' })
  const id = created.documentId
  const current = () => memory.read(id)
  expect(await current()).toMatchObject({ title: 'Ada Lovelace', kind: 'person' })

  const revisions = [created.afterRevision!]
  // Functions, so that each reads the last revision only when it runs, after the step before has
  // pushed its own.
  const steps = [
    async () =>
      memory.patch({ documentId: id, expectedRevision: revisions.at(-1)!, markdown: 'Second.' }),
    async () => memory.append(id, 'Third.', revisions.at(-1)!),
    async () => memory.move(id, 'Notes/Ada.md', revisions.at(-1)!),
  ]
  const tokens = [created.undoToken!]
  for (const step of steps) {
    const { undoToken, afterRevision } = await step()
    tokens.push(undoToken!)
    revisions.push(afterRevision!)
  }
  expect(await read('Notes/Ada.md')).toMatch(/\n\nSecond\.\n\nThird\.\n$/)
  const trashed = await memory.trash(id, revisions.at(-1)!)
  await expect(current()).rejects.toMatchObject({ code: 'not-found' })
  await memory.restore(trashed.undoToken!)
  expect(await memory.search({ text: 'lovel' })).toMatchObject([{ id, matchedFields: ['title'] }])

  // Newest first: move, append, patch. The creation's token at index 0 waits, and trashing needs
  // none here because the restore already took it back.
  for (const token of tokens.slice(1).reverse()) await memory.undo(token)
  expect((await current()).revision).toBe(created.afterRevision)
  const { mutationId } = await memory.undo(tokens[0]!)
  expect(await memory.list('person')).toEqual([])
  // An undo is itself a recorded change, so its mutation ID serves as a token that brings the
  // document back.
  await memory.undo(mutationId)
  expect((await current()).markdown).toMatch('First.')
})
