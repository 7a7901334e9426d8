/*
 * Exercises writing and reading of conversation bundles on real files in test folders. Most tests
 * write a bundle, alter the file or the signal, and then check what `read` hands over or how it
 * fails. Others make `write` fail and check that the folder is as it was before. The helpers at
 * the end build records, feed them as an async sequence and collect what is read.
 */
import { appendFile, readdir, readFile, truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTestFolder } from '../../../../test/support/makeTestFolder.ts'
import { makeTransferRecord } from '../../../../test/support/makeTransferRecord.ts'
import type { ConversationTransferRecord } from '../../records/conversationTransfers.ts'
import { ConversationBundleFile } from './ConversationBundleFile.ts'
import { historyFingerprint } from './historyFingerprint.ts'

const bundles = new ConversationBundleFile()
/**
 * Matched against each refusal of a damaged file, whichever step of the reading noticed the
 * damage.
 */
const damaged = {
  code: 'validation-failed',
  message:
    'This is not a complete, supported Tavrin conversation bundle. Choose an original export from Tavrin.',
}

test('what was written is read again, one conversation at a time', async () => {
  const path = join(await makeTestFolder(), 'Some.tav-conversations')
  // Three exchanges and one make the 8 messages expected below, two for each exchange.
  const records = [makeRecord(1, 3), makeRecord(2, 1)]
  const summary = await bundles.write(path, 'home', each(records))
  const text = await readFile(path, 'utf8')
  expect(summary).toEqual({
    conversationCount: 2,
    messageCount: 8,
    attachmentReferenceCount: 2,
    bytes: Buffer.byteLength(text),
  })
  // The header, two conversations, the closing line and the empty text after the last line break
  // make 5.
  expect(text.split('\n')).toHaveLength(5)

  const read = await readAll(path)
  expect(read.header).toMatchObject({ format: 'tavrin-conversations', workspaceId: 'home' })
  expect(read.records.map(({ title }) => title)).toEqual(records.map(({ title }) => title))
  expect(read.records.map(({ events }) => historyFingerprint(events))).toEqual(
    records.map(({ events }) => historyFingerprint(events)),
  )

  // Another program may have laid it out anew.
  await writeFile(path, JSON.stringify(JSON.parse(text), null, 2))
  // Indented JSON no longer has the header line that the line reader looks for, so this goes
  // through the reading of the whole file.
  expect(await readAll(path)).toEqual(read)
})

test('a bundle without conversations is one', async () => {
  const path = join(await makeTestFolder(), 'None.tav-conversations')
  const { bytes, ...counts } = await bundles.write(path, 'home', each([]))
  expect(counts).toEqual({ conversationCount: 0, messageCount: 0, attachmentReferenceCount: 0 })
  expect((await readFile(path)).length).toBe(bytes)
  expect((await readAll(path)).records).toEqual([])
})

// Cutting 4 characters removes exactly the closing line with the line breaks around it. The case
// with a conversation twice puts the first one in place of the second, so the JSON stays well
// formed.
test.each<[string, (text: string) => string]>([
  ['cut off', (text) => text.slice(0, -4)],
  ['cut off between two conversations', (text) => text.split('\n').slice(0, 2).join('\n')],
  ['followed by more', (text) => `${text}{}\n`],
  ['of another format', (text) => text.replace('"version":1', '"version":2')],
  ['with a conversation twice', (text) => text.replace(/\n(.*),\n.*\n/, '\n$1,\n$1\n')],
  ['with events that no history holds', (text) => text.replace('"completed"', '"session"')],
  ['with broken characters', (text) => text.replace('Title 2', 'Title \u00ff')],
  ['empty', () => ''],
])('a file that is %s is refused', async (_, damage) => {
  const path = join(await makeTestFolder(), 'Bad.tav-conversations')
  await bundles.write(path, 'home', each([makeRecord(1, 1), makeRecord(2, 1)]))
  await writeFile(path, damage(await readFile(path, 'utf8')), 'latin1')
  await expect(readAll(path)).rejects.toMatchObject(damaged)
})

test.each<[string, (path: string) => Promise<void>]>([
  ['grows', (path) => appendFile(path, '\n')],
  ['shrinks', (path) => truncate(path, 100)],
])('a file that %s while it is read is told from a damaged one', async (_, change) => {
  const path = join(await makeTestFolder(), 'Live.tav-conversations')
  await bundles.write(path, 'home', each(Array.from({ length: 900 }, (_, n) => makeRecord(n, 3))))
  // The change happens while a conversation is handed over, so after the first look at the file
  // and before the second. Shrinking may break the content too, yet the conflict must win.
  await expect(bundles.read(path, () => change(path))).rejects.toMatchObject({
    code: 'conflict',
    message: 'The conversation bundle changed while being read. Choose it again.',
  })
})

test('exports have limits that backups do not have', async () => {
  const folder = await makeTestFolder()
  const path = join(folder, 'Long.tav-conversations')
  const long = [makeRecord(1, 7000)]
  await writeFile(path, 'as it was')
  await expect(bundles.write(path, 'home', each(long))).rejects.toThrow(
    `“${long[0]!.title}” is too long`,
  )
  // One more than the 10,000 conversations that an export may hold.
  const many = Array.from({ length: 10_001 }, (_, number) => makeRecord(number, 0))
  await expect(bundles.write(path, 'home', each(many))).rejects.toMatchObject({
    message: 'This selection is too large for one conversation bundle. Export smaller selections.',
  })
  // Both failed writes must leave the earlier content in place and no temporary file beside it.
  expect(await readFile(path, 'utf8')).toBe('as it was')
  expect(await readdir(folder)).toEqual(['Long.tav-conversations'])

  const backups = new ConversationBundleFile('backup')
  // `slice(2)` leaves out 'Title 0' and 'Title 1', so the title of the long record is not repeated
  // and the total is 1 + 9,999 = 10,000.
  await backups.write(path, 'home', each([...long, ...many.slice(2)]))
  let taken = 0
  await backups.read(path, () => taken++)
  expect(taken).toBe(10_000)
  // 10,000 conversations are within the export limit, so it is the long one that makes this reader
  // refuse the file.
  await expect(readAll(path)).rejects.toMatchObject(damaged)
})

test('a cancelled export leaves nothing, and a cancelled read stops', async () => {
  const folder = await makeTestFolder()
  const path = join(folder, 'Cancelled.tav-conversations')
  const cancel = new AbortController()
  // Only the signal can end this sequence; it is aborted while the fourth record is being made,
  // when part of the file is already written.
  const endless = async function* () {
    for (let number = 0; ; number++) {
      if (number === 3) cancel.abort()
      yield makeRecord(number, 1)
    }
  }
  await expect(bundles.write(path, 'home', endless(), cancel.signal)).rejects.toThrow('aborted')
  expect(await readdir(folder)).toEqual([])

  await bundles.write(path, 'home', each([makeRecord(1, 1), makeRecord(2, 1)]))
  const stop = new AbortController()
  const taken: string[] = []
  const take = ({ title }: ConversationTransferRecord) => {
    taken.push(title)
    stop.abort()
  }
  await expect(bundles.read(path, take, stop.signal)).rejects.toThrow('aborted')
  // The signal is checked before each conversation, so the second one is not handed over.
  expect(taken).toEqual(['Title 1'])
})

async function readAll(path: string) {
  const records: ConversationTransferRecord[] = []
  const header = await bundles.read(path, (record) => records.push(record))
  return { header, records }
}

async function* each<Item>(items: Item[]) {
  yield* items
}

function makeRecord(number: number, exchanges: number) {
  return makeTransferRecord(`Title ${number}`, exchanges, { attachmentReferenceCount: 1 })
}
