/*
 * Writes a bundle of three conversations into a test folder and takes one BundleSource through its
 * states: nothing chosen, a good file, a refused file, then listing and extraction. The steps
 * share that source, so their order matters: what is asserted after the refused choice also shows
 * that the first bundle is still held.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTestFolder } from '../../test/support/makeTestFolder.ts'
import { makeTransferRecord } from '../../test/support/makeTransferRecord.ts'
import { ConversationBundleFile } from '../shared/node/conversations/ConversationBundleFile.ts'
import { historyFingerprint } from '../shared/node/conversations/historyFingerprint.ts'
import { sha256Hex } from '../shared/node/sha256Hex.ts'
import { importCandidateQuerySchema } from '../shared/records/conversationImports.ts'
import { BundleSource } from './BundleSource.ts'

const everything = importCandidateQuerySchema.parse({ sourceId: 'tav-export', scope: 'all' })
/**
 * Serves both as the archiving and the trashing time, since the source only asks whether those
 * fields are null.
 */
const at = '2030-05-01T10:00:00+02:00'

test('a bundle offers its conversations with their own history, but not those thrown away', async () => {
  const folder = await makeTestFolder()
  const path = join(folder, 'some.tav-conversations')
  const records = [
    makeTransferRecord('a'),
    makeTransferRecord('b', 1, { attachmentReferenceCount: 1, archivedAt: at }),
    makeTransferRecord('c', 1, { trashedAt: at }),
  ]
  await new ConversationBundleFile().write(
    path,
    'home',
    (async function* () {
      yield* records
    })(),
  )
  const source = new BundleSource(null)
  expect((await source.inspect()).status).toBe('unavailable')
  await expect(source.list(everything)).rejects.toThrow(
    'Choose a Tavrin conversation bundle first.',
  )
  await source.selectFile(path)
  // An empty object is no bundle, so choosing it must fail without replacing what was read before.
  await writeFile(join(folder, 'bad.tav-conversations'), '{}')
  await expect(source.selectFile(join(folder, 'bad.tav-conversations'))).rejects.toThrow()

  // All three records count as discovered, but the trashed one isn't eligible, hence 2 of 3.
  expect(await source.listContainers()).toMatchObject({
    items: [{ containerId: sha256Hex('home'), eligibleConversationCount: 2 }],
    discoveredConversationCount: 3,
  })
  const { items } = await source.list(everything)
  // Sorted so that the order in which candidates are paged doesn't matter here.
  expect(items.map(({ title, archived }) => [title, archived]).sort()).toEqual([
    ['a', false],
    ['b', true],
  ])
  const [complete, partial] = await Promise.all(
    records.slice(0, 2).map(({ identity }) => source.extract(identity)),
  )
  expect(complete).toMatchObject({
    extractionStatus: 'complete',
    sourceFingerprint: historyFingerprint(records[0]!.events),
    nativeRecord: { conversationId: 'a' },
    messages: [
      { role: 'user', text: 'Question', occurredAt: '2030-05-01T08:00:00.000Z' },
      { role: 'assistant', text: 'Answer' },
    ],
  })
  expect(partial).toMatchObject({ extractionStatus: 'partial', omissions: ['attachments'] })
  // The record is in the file, yet it is refused like an unknown one.
  await expect(source.extract(records[2]!.identity)).rejects.toMatchObject({ code: 'not-found' })
})
