/*
 * Moves conversations from a store into files and back, and checks both what arrives and what
 * stays untouched when something fails. The backup tests restore into the same store, into an
 * empty one and into one with a conflicting history. The export test covers the trash, repeated
 * ids and a damaged conversation.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeConversation, makeExchange, makeRun } from '../../../test/support/conversations.ts'
import { makeConversationStores } from '../../../test/support/makeConversationStores.ts'
import { ConversationTransferService } from './ConversationTransferService.ts'

async function openTransfers() {
  const { store, userData, reopen } = await makeConversationStores()
  return { store, userData, reopen, transfers: new ConversationTransferService(store) }
}

test('a backup comes back on an empty computer, and does no harm on its own', async () => {
  const { store, userData, transfers } = await openTransfers()
  const trashed = { conversationId: 'trashed', trashedAt: '2030-05-01T08:00:00Z' }
  await store.createRecord(makeConversation(3))
  await store.createRecord(makeConversation(2, trashed))
  // The backup is made in the middle of an answer, of which more comes later.
  const answer = makeRun('run-3', [
    { type: 'user', text: 'And then?' },
    { type: 'assistant', text: 'Then ', partial: true },
    { type: 'assistant', text: 'nothing', partial: true },
    { type: 'assistant', text: 'Then nothing', partial: false },
    { type: 'completed', sessionId: 'session' },
  ])
  // The snapshot catches the run after its first piece of text, before the answer is whole.
  for (const event of answer.slice(0, 2)) await store.appendRunEvent('home', 'talk', event)
  const file = join(userData, 'snapshot')
  expect(await transfers.writeSnapshot('home', file)).toMatchObject({ conversationCount: 2 })
  for (const event of answer.slice(2)) await store.appendRunEvent('home', 'talk', event)
  await store.appendEvents('home', 'talk', makeExchange(4))

  const before = await store.load('home', 'talk')
  // The store is ahead of the snapshot by now. The count covers both conversations in the file,
  // though neither is added or changed.
  expect(await transfers.restoreSnapshot('home', file)).toMatchObject({ conversationCount: 2 })
  expect(await store.load('home', 'talk')).toEqual(before)

  const empty = await openTransfers()
  const { conversationCount, rollback } = await empty.transfers.restoreSnapshot('home', file)
  expect(conversationCount).toBe(2)
  const restored = (await empty.store.load('home', 'talk'))!
  expect(restored.metadata).toMatchObject({ title: 'A talk', manuallyUnread: false })
  // The run that was open in the snapshot comes back closed, as cancelled, and not as one still
  // going on.
  expect(restored.events.at(-1)).toMatchObject({ type: 'failed', code: 'cancelled' })
  expect(await empty.store.describe('home', 'trashed')).toMatchObject({ metadata: trashed })
  // This second restore finds both conversations present and adds nothing. The rollback is that of
  // the first, which created both, so it leaves the store empty.
  await empty.transfers.restoreSnapshot('home', file)
  await rollback()
  expect(await empty.store.listMetadata('home')).toEqual([])
})

test('a restore that meets another history takes back what it has added', async () => {
  const { store, userData, transfers } = await openTransfers()
  for (const conversationId of ['first', 'second']) {
    await store.createRecord(makeConversation(2, { conversationId }))
  }
  const file = join(userData, 'snapshot')
  await transfers.writeSnapshot('home', file)
  // The first conversation is now missing and could be restored, while the second gets a different
  // history under the same id and makes the restore fail.
  await store.deletePermanently('home', 'first')
  const other = makeConversation(1, { conversationId: 'second' })
  await store.replace({ ...other, events: makeExchange(0, 'Something else') })
  await expect(transfers.restoreSnapshot('home', file)).rejects.toMatchObject({ code: 'conflict' })
  await expect(transfers.restoreSnapshot('work', file)).rejects.toMatchObject({
    message: 'Conversation backup belongs to a different workspace.',
  })
  // Nothing of the failed restore may stay, not even the conversation that had no conflict.
  expect(await store.describe('home', 'first')).toBeNull()
  expect(await store.listMetadata('work')).toEqual([])
})

test('an export holds what was selected, and never less', async () => {
  const { store, userData, transfers, reopen } = await openTransfers()
  await store.createRecord(makeConversation(1, { conversationId: 'a' }))
  await store.createRecord(
    makeConversation(1, { conversationId: 'b', archivedAt: '2030-05-01T08:00:00Z' }),
  )
  await store.createRecord(
    makeConversation(1, { conversationId: 'c', trashedAt: '2030-05-01T08:00:00Z' }),
  )
  const file = join(userData, 'export')
  const catalog = await transfers.catalog('home')
  expect(catalog.map(({ conversationId, archived }) => [conversationId, archived])).toEqual([
    ['a', false],
    ['b', true],
  ])
  // Conversations a and b count with two messages each. The archived one belongs to the export,
  // the one in the trash doesn't.
  expect(await transfers.export('home', file, { scope: 'all' })).toMatchObject({
    conversationCount: 2,
    messageCount: 4,
  })
  const select = (...conversationIds: string[]) => ({ scope: 'selected' as const, conversationIds })
  // An id named twice is exported once, and the repetition isn't mistaken for a missing
  // conversation.
  expect(await transfers.export('home', file, select('b', 'b'))).toMatchObject({
    conversationCount: 1,
  })
  // Kept for comparison: the two failing exports below must leave the earlier file as it is.
  const written = await readFile(file, 'utf8')
  // Conversation c exists but lies in the trash, so it can't be selected.
  await expect(transfers.export('home', file, select('a', 'c'))).rejects.toThrow(
    /no longer available/,
  )

  // A damaged conversation is missing in the export of all, but not silently in one that names it.
  const chunks = join(userData, 'conversations/home/a.conversation/chunks')
  const [chunk] = await readdir(chunks)
  await writeFile(join(chunks, chunk!), 'damaged')
  const later = new ConversationTransferService(reopen().store)
  // Here a is still listed and passes the selection. It fails only when its content is loaded,
  // which happens during the writing, hence the other message.
  await expect(later.export('home', file, select('a', 'b'))).rejects.toThrow(
    /changed during export/,
  )
  expect(await readFile(file, 'utf8')).toBe(written)
  // No conversation is named here, so the damaged one is passed over and b remains.
  expect(await later.export('home', file, { scope: 'all' })).toMatchObject({ conversationCount: 1 })
})
