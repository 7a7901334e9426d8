/*
 * Checks that a task and its note stay one thing: what people add to the file survives task
 * changes, a moved or copied note doesn't multiply the task, and a damaged note stops being listed
 * until it is mended. openWithTask creates one task and hands back its id and path. After a direct
 * write to the file, the tests refresh or rebuild the memory before they ask for tasks.
 */
import { readFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { makeNewTask } from '../../../test/support/makeTasks.ts'
import { openTaskLists } from '../../../test/support/openTaskLists.ts'

async function openWithTask() {
  const opened = await openTaskLists()
  const { obligation } = await opened.tasks.create(
    makeNewTask({
      text: 'Send the plan',
      scope: 'interpersonal',
      direction: 'owed_by_user',
      counterparty: {
        displayName: 'Bo Lund',
        identityKeys: ['Bo@Example.org', 'email:BO@example.org', 'name:Bo  Lund!'],
        personDocumentId: null,
      },
      due: { date: '2030-05-03', time: '09:00', timezone: null },
    }),
  )
  const path = `Notes/Obligations/${obligation.obligationId}.md`
  return { ...opened, obligation, path, id: obligation.obligationId }
}

test('a task is a note that people can read, and every change keeps what others wrote into it', async () => {
  const { read, write, memory, tasks, obligation, path, id } = await openWithTask()
  const text = await read(path)
  expect(text).toContain(
    '# Send the plan\n\nDue: 2030-05-03\nCounterparty: Bo Lund\n\n## Source\n\n> Send the plan\n\nSource: Added by you · 2030-05-01T08:00:00.000Z\n',
  )
  // Two spellings of one address become a single key, and the name is normalized as well.
  expect(obligation.counterparty?.identityKeys).toEqual(['name:bo lund', 'email:bo@example.org'])
  expect((await memory.read(id)).title).toBe('Send the plan')

  // Edits as a person would make them: a field of their own, a paragraph before the source, and a
  // list at the end.
  const added = text
    .replace('recordRole:', 'color: red\nrecordRole:')
    .replace('## Source', 'Ask Eva first.\n\n## Source')
  await write(path, `${added}\n- [ ] the figures\n`)
  await memory.refreshFilesystemChanges([{ type: 'changed', relativePath: path }])
  const { revision } = await tasks.get(id)
  // Needs the revision read after the refresh, since the edit changed the file. A null due removes
  // its line.
  const changed = await tasks.update(id, revision, { text: 'Send the new plan', due: null })
  const after = await read(path)
  expect(after).toContain('color: red')
  expect(after.slice(after.indexOf('# Send'))).toBe(
    '# Send the new plan\n\nCounterparty: Bo Lund\n\n## Source\n\n> Send the plan\n\nSource: Added by you · 2030-05-01T08:00:00.000Z\n\nAsk Eva first.\n\n- [ ] the figures\n',
  )
  const reviewNotes = ['Two lines, \r\nthe first with a space.  \n\nAnd more.']
  const noted = await tasks.update(id, changed.obligation.revision, { reviewNotes })
  await tasks.complete(id, noted.obligation.revision)
  const { markdown } = await memory.read(id)
  // Three matches in all: a rewrite that repeated the notes or the list would give more.
  expect(markdown.match(/the figures|Two lines|the first with/g)).toHaveLength(3)
  // This revision is from before the later updates, so it is refused.
  await expect(tasks.reopen(id, revision)).rejects.toMatchObject({ code: 'conflict' })
})

test('a moved task stays one, and of a copied one there is still one, which nobody can change', async () => {
  const { read, write, memory, tasks, obligation, path, id } = await openWithTask()
  await memory.move(id, 'People/Plan.md', obligation.revision)
  expect((await tasks.week()).open).toMatchObject([{ obligationId: id }])

  // The copy keeps the same obligationId, so two files now claim one task.
  await write(path, (await read('People/Plan.md')).replace('# Send', '# A copy: send'))
  await memory.rebuildDerivedState()
  const { open } = await tasks.week()
  expect(open).toMatchObject([{ obligationId: id }])
  expect(await tasks.get(id)).toEqual(open[0])
  await expect(tasks.complete(id, open[0]!.revision)).rejects.toMatchObject({ code: 'conflict' })
})

test('a note with a mistake is no task until it is mended', async () => {
  const { root, read, write, memory, tasks, documents, path, id } = await openWithTask()
  const text = await read(path)
  for (const [before, after] of [
    ['scope: interpersonal', 'scope: interpersonel'],
    ['recordRole: obligation', 'recordRole: "obligation'],
    [`obligationId: ${id}`, 'obligationId: another'],
  ] as const) {
    // `replace` leaves the text as it is when nothing matches, so this proves that the note is
    // really damaged.
    expect(text).toContain(before)
    await write(path, text.replace(before, after))
    await memory.rebuildDerivedState()
    expect((await tasks.week()).open).toEqual([])
    await expect(tasks.get(id)).rejects.toMatchObject({ message: 'Task not found' })
    // The note still has a revision here although no task is found; after the trash below it has
    // none.
    expect(await documents.unlistedRevision(id)).toBeTruthy()
  }
  await write(path, text)
  await memory.rebuildDerivedState()
  expect(await tasks.get(id)).toMatchObject({ text: 'Send the plan' })
  await memory.trash(id, (await tasks.get(id)).revision)
  expect(await documents.unlistedRevision(id)).toBeUndefined()
  await expect(readFile(`${root}/vault/${path}`)).rejects.toThrow('ENOENT')
})
