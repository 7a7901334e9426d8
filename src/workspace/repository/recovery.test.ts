/*
 * Tests what a memory makes of interrupted work, and how it deals with work that is being watched.
 * The crash tests put a transaction record or torn files into .tav by hand and open the memory
 * again, as recovery happens on opening. The later tests pass a journal that notes the calls it
 * gets or writes to the folder in the midst of a change, and hold recorded changes against the
 * present state.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openMemory } from '../../../test/support/openMemory.ts'
import type { MemoryEffect, MutationJournal } from '../../shared/records/memoryChanges.ts'

const before = '---\nid: plan\n---\n\nBefore'

test.each([
  { name: 'takes back what was written over', state: 'preparing', expected: before },
  { name: 'keeps what was finished', state: 'committed', expected: 'After' },
])(
  'after a crash, opening $name, and never deletes a new document',
  async ({ state, expected }) => {
    // Both files already look as if the change had been finished, so the state in the record alone
    // decides whether Plan.md goes back.
    const { root, openAgain, read } = await openMemory({ 'Plan.md': 'After', 'New.md': 'New' })
    await leaveTransaction(root, state)
    const memory = await openAgain()
    expect(await read('Plan.md')).toBe(expected)
    expect((await memory.readByPath('New.md')).markdown).toBe('New')
    expect(memory.problems().interruptedChanges).toEqual([])
    expect(await readdir(join(root, '.tav/transactions'))).toEqual([])
  },
)

test('after a crash, documents that are created again anyway go, but for those edited since', async () => {
  const texts = { 'Plan.md': 'After', 'New.md': 'New', 'Edited.md': 'Edited' }
  const { root, openAgain } = await openMemory(texts)
  // New.md still has the text that the record gives it, so it can go. Without isRepeatable it
  // stays, as the test above shows.
  await leaveTransaction(root, 'preparing', { isRepeatable: true })
  const memory = await openAgain()
  await expect(memory.readByPath('New.md')).rejects.toMatchObject({ code: 'not-found' })
  expect((await memory.readByPath('Edited.md')).markdown).toBe('Edited')
})

// Of the edited documents only Plan.md is told, for it had a text before; New.md was to be
// created. An empty record names no paths, but the interruption is told all the same, as an empty
// list.
test.each([
  { name: 'documents edited since', isDamaged: false, told: [['Plan.md']] },
  { name: 'a damaged record', isDamaged: true, told: [[]] },
])('after a crash, $name are told once and keep nothing from opening', async (given) => {
  const documents = { 'Plan.md': 'Edited', 'New.md': 'Edited, too' }
  const { root, openAgain, read } = await openMemory(documents)
  const record = await leaveTransaction(root, 'preparing')
  if (given.isDamaged) await writeFile(join(root, '.tav/transactions', record), '')
  const memory = await openAgain()
  expect(memory.problems().interruptedChanges).toEqual(given.told)
  for (const [path, text] of Object.entries(documents)) expect(await read(path)).toBe(text)
  // The only place that still has the text from before.
  expect(await readdir(join(root, '.tav/history/interrupted'))).toEqual([record])
  // The record lies in the history by now, so a second opening has nothing to tell.
  expect((await openAgain()).problems().interruptedChanges).toEqual([])
})

test('after a crash, nothing half-written stays, nor spoils what follows', async () => {
  const { root, openAgain } = await openMemory()
  const product = (path: string) => join(root, '.tav', path)
  const leftover = `record.json.tmp-${randomUUID()}`
  const folders = ['trash/entry', 'history/mutations', 'history/content']
  for (const folder of folders) {
    await mkdir(product(folder), { recursive: true })
    await writeFile(product(`${folder}/${leftover}`), 'Half')
  }
  // The line breaks off without a newline. What is appended next must not be joined to it, or that
  // record would be unreadable too.
  await writeFile(product('actions/ledger.jsonl'), '{"type":"mut')
  const memory = await openAgain()
  for (const folder of folders) expect(await readdir(product(folder))).toEqual([])
  await memory.create({ kind: 'note', title: 'New', markdown: 'New' })
  const [half, ...lines] = (await readFile(product('actions/ledger.jsonl'), 'utf8')).split('\n')
  expect(half).toBe('{"type":"mut')
  // The empty string is what follows the last newline.
  expect(lines.map((line) => line && JSON.parse(line).type)).toEqual([
    'transaction',
    'mutation',
    '',
  ])
})

test('routine work is asked before and told after each change, and its changes can be taken back', async () => {
  const { memory, root, read } = await openMemory({ 'Plan.md': before })
  const { revision } = await memory.read('plan')
  const calls: string[] = []
  const effects: MemoryEffect[] = []
  const journal: MutationJournal = {
    prepare: (effect) => {
      calls.push('prepare')
      effects.push(effect)
    },
    assertCurrent: () => void calls.push('assertCurrent'),
    committed: () => void calls.push('committed'),
  }
  // The late change is started inside the work but waits for goOn, which is called after the work
  // has ended. It still belongs to the closed scope, as the async context goes along with the
  // promise chain, and therefore fails with 'cancelled'.
  let goOn = () => {}
  let late: Promise<unknown> = Promise.resolve()
  await memory.withMutationJournal(journal, async () => {
    const { afterRevision } = await memory.append('plan', 'More', revision)
    expect(calls).toEqual(['prepare', 'assertCurrent', 'assertCurrent', 'committed'])
    // The append made a new revision, so the one read at the start would be refused here.
    await memory.trash('plan', afterRevision!)
    await memory.create({ kind: 'note', title: 'New', markdown: 'New', path: 'New.md' })
    late = new Promise<void>((resolve) => {
      goOn = resolve
    }).then(() => memory.create({ kind: 'note', title: 'Late', markdown: 'Late' }))
  })
  goOn()
  await expect(late).rejects.toMatchObject({ code: 'cancelled' })

  // The journal got the effects while they were being prepared; reading them back takes them as
  // committed.
  const applied = effects.map((effect) => ({ ...effect, phase: 'committed' as const }))
  expect(await memory.readbackEffects(applied)).toMatchObject({
    status: 'verified',
    appliedMutationIds: applied.map(({ mutation }) => mutation.mutationId),
  })
  // Newest first: the creation, the trashing, then the append. The append can be taken back only
  // when Plan.md is out of the trash.
  await memory.undoBatch(applied.map(({ mutation }) => mutation.undoToken!).reverse())
  expect(await read('Plan.md')).toBe(before)
  expect(await memory.readbackEffects(applied)).toMatchObject({ status: 'superseded' })

  const ledger = await readFile(join(root, '.tav/actions/ledger.jsonl'), 'utf8')
  // The first four entries belong to the append and the trashing. Under a journal each change
  // writes its intent ahead of the mutation.
  const types = ledger.match(/(?<="type":")[^"]+/g)!.slice(0, 4)
  expect(types).toEqual(['mutation-intent', 'mutation', 'mutation-intent', 'mutation'])
})

test('what another program writes meanwhile is never overwritten', async () => {
  const { memory, read, write } = await openMemory({ 'Plan.md': before })
  const { revision } = await memory.read('plan')
  // The change has been asked for but not yet written when prepare runs, so a write from here
  // falls into the gap that the change must notice. The three cases are a document edited
  // meanwhile, a new path taken meanwhile and the destination of a move taken meanwhile.
  const writeElsewhere = (path: string): MutationJournal => ({
    prepare: () => write(path, 'Written elsewhere'),
    committed: () => {},
  })
  const changes = {
    'Plan.md': () => memory.append('plan', 'More', revision),
    'New.md': () => memory.create({ kind: 'note', title: 'New', markdown: '', path: 'New.md' }),
    'Moved.md': () => memory.move('plan', 'Moved.md', revision),
  }
  for (const [path, change] of Object.entries(changes)) {
    // The first round leaves 'Written elsewhere' in Plan.md, while the others need the text to
    // which the revision belongs.
    await write('Plan.md', before)
    const changing = memory.withMutationJournal(writeElsewhere(path), change)
    await expect(changing).rejects.toMatchObject({ code: 'conflict' })
    expect(await read(path)).toBe('Written elsewhere')
  }
  // The move failed last and must have left its source in place.
  expect(await read('Plan.md')).toBe(before)
})

test('a recorded change is verified until its document changes again', async () => {
  const { memory } = await openMemory({ 'Plan.md': before })
  const { revision } = await memory.read('plan')
  const first = await memory.append('plan', 'More', revision)
  expect(await memory.verifyMutation(first)).toBe('verified')
  // A mutation that does not match what was recorded cannot be confirmed.
  expect(await memory.verifyMutation({ ...first, beforeRevision: null })).toBe('uncertain')
  const second = await memory.append('plan', 'Even more', first.afterRevision!)
  expect(await memory.verifyMutation(first)).toBe('superseded')
  // Without the look at the present text it counts that the change was made, even though another
  // followed.
  expect(await memory.verifyMutation(first, { verifyCurrent: false })).toBe('verified')

  const trashed = await memory.trash('plan', second.afterRevision!)
  expect(await memory.verifyMutation(trashed)).toBe('verified')
  await memory.undo(trashed.undoToken!)
  // The undo brought the document back, so the trashing no longer shows. That is told as
  // uncertain, not as superseded.
  expect(await memory.verifyMutation(trashed)).toBe('uncertain')
})

/** What a crash leaves in the midst of a change of one document and the creation of another. */
async function leaveTransaction(root: string, state: string, more = {}) {
  // A beforeContent of null marks a document that the change creates.
  const operations = [
    { path: 'Plan.md', beforeContent: before, afterContent: 'After' },
    { path: 'New.md', beforeContent: null, afterContent: 'New' },
  ]
  const transaction = { transactionId: 'interrupted', state, operations, ...more }
  // Needs the folder that opening the memory has made; writeFile would not create it.
  await writeFile(join(root, '.tav/transactions/interrupted.json'), JSON.stringify(transaction))
  return 'interrupted.json'
}
