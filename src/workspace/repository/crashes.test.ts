/*
 * Kills a child program with SIGKILL at a random moment while it changes a memory, then opens the
 * same memory again and compares the documents with the ledger. Five rounds share one root, so a
 * later round starts from what the earlier kills left behind. A change reported as finished must
 * have its record, and a document must match its latest new record unless a change to it was cut
 * off. Undoing must still work, and no temporary files or open transactions may remain.
 */
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { openMemory } from '../../../test/support/openMemory.ts'
import { runBundled, stop } from '../../../test/support/runBundled.ts'
import type { MemoryMutation } from '../../shared/memory/memoryDocument.ts'
import type { MutationRecord } from '../../shared/records/memoryChanges.ts'

/** What the child says before and after each change. */
interface Report {
  ids?: string[]
  mutations?: MemoryMutation[]
}

test('whenever the application is killed, no finished change and no text is lost', async () => {
  const { root, turns, openAgain } = await openMemory()
  /** Documents that an interrupted change left as no record says. */
  const unrecorded = new Set<string>()
  let finishedChanges = 0
  let checkedRecords = 0

  for (let round = 0; round < 5; round++) {
    const child = await runBundled('test/programs/changeMemory.ts', [root, turns])
    let underWay: string[] = []
    const finished: MemoryMutation[] = []
    // A message without ids empties the list, so a document counts as under way only until the
    // child's next message. This listener is registered before the one the loop waits with, so the
    // count is up to date when the loop looks again.
    child.on('message', ({ ids, mutations }: Report) => {
      underWay = ids ?? []
      finished.push(...(mutations ?? []))
    })
    // The rounds wait for at least 8, 9, 10, 11 and 12 changes, which makes the 50 expected at the
    // end.
    while (finished.length < 8 + round) await once(child, 'message')
    await wait(Math.random() * 50)
    await stop(child)
    expect(child.signalCode).toBe('SIGKILL')
    finishedChanges += finished.length

    const left = await listDocuments(root)
    const memory = await openAgain()
    // Opening takes away half-written files, but no document: nobody else may have its text.
    expect(await listDocuments(root)).toEqual(left)
    const records = await readRecords(root)
    const recorded = new Set(records.map(({ mutationId }) => mutationId))
    expect(finished.filter(({ mutationId }) => !recorded.has(mutationId))).toEqual([])

    const newRecords = records.slice(checkedRecords)
    // A later record replaces an earlier one of the same document, since only the last can match
    // the file.
    const latest = new Map(newRecords.map((record) => [record.documentId, record]))
    const whole = await memory.readWhole(memory.snapshot())
    const documents = new Map(whole.map((document) => [document.id, document]))
    for (const { markdown, kind, path } of documents.values())
      if (['note', 'person', 'meeting'].includes(kind) && path !== 'Now.md') expectWhole(markdown)
    for (const [id, record] of latest) {
      const document = documents.get(id)
      const isAsRecorded =
        (document?.path ?? null) === record.afterPath &&
        (document?.revision ?? null) === record.afterRevision
      // The kill may fall between the new file and its record. Such a document stays excused in
      // later rounds too, until a record matches it again.
      if (!isAsRecorded && underWay.includes(id)) unrecorded.add(id)
      if (isAsRecorded) unrecorded.delete(id)
      if (unrecorded.has(id)) continue
      expect({ isAsRecorded, ...record }).toEqual({ isAsRecorded: true, ...record })
      // Undoing the undo brings the document back to its recorded state. Both steps add records,
      // so the ledger is counted again after the loop.
      const { undoToken } = await memory.undo(record.mutationId)
      await memory.undo(undoToken!)
    }
    checkedRecords = (await readRecords(root)).length
    const files = await readdir(root, { recursive: true })
    expect(files.filter((file) => file.includes('.tmp-'))).toEqual([])
    expect(await readdir(join(root, '.tav/transactions'))).toEqual([])
  }
  expect(finishedChanges).toBeGreaterThanOrEqual(50)
})

async function listDocuments(root: string) {
  const files = await readdir(join(root, 'vault'), { recursive: true })
  return files.filter((file) => file.endsWith('.md')).sort()
}

/** All recorded changes in the order in which they were made. */
async function readRecords(root: string) {
  const ledger = await readFile(join(root, '.tav/actions/ledger.jsonl'), 'utf8')
  const entries = ledger
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line))
  return entries.filter(({ type }) => type === 'mutation').map(({ value }): MutationRecord => value)
}

/**
 * Each paragraph must end in the MD5 of the words before its last space, so "a b" is followed by a
 * space and the hash of "a b". A paragraph cut short fails.
 */
function expectWhole(markdown: string) {
  for (const paragraph of markdown.trim().split('\n\n')) {
    const end = paragraph.lastIndexOf(' ')
    const words = paragraph.slice(0, end)
    expect(paragraph.slice(end + 1)).toBe(createHash('md5').update(words).digest('hex'))
  }
}
