/*
 * Checks how ConversationOrganizer renames, pins, archives, trashes, restores and finally deletes
 * conversations, and when it refuses to. A helper builds it anew for each test and also returns
 * its collaborators, so that a test can begin a run, queue a message or hold the history guard and
 * watch the effect. The notice of a changed queue is a mock, whose calls are compared.
 */
import { expect, test, vi } from 'vitest'
import {
  makeActiveRun,
  makeConversation,
  makeQueuedMessage,
} from '../../../test/support/conversations.ts'
import { makeConversationStores } from '../../../test/support/makeConversationStores.ts'
import type { ConversationRecord } from '../../shared/records/conversations.ts'
import { ConversationOperations } from '../ConversationOperations.ts'
import { ActiveConversationRuns } from '../runs/ActiveConversationRuns.ts'
import { HistoryChangeGuard } from '../transfer/HistoryChangeGuard.ts'
import { ConversationOrganizer } from './ConversationOrganizer.ts'

/**
 * Without records there is one conversation with the default facts, which the tests address as
 * `talk`.
 */
async function openOrganizer(records: Partial<ConversationRecord>[] = [{}]) {
  const { store, queue, unsent } = await makeConversationStores()
  for (const facts of records) await store.createRecord(makeConversation(1, facts))
  const needs = {
    store,
    queue,
    unsent,
    operations: new ConversationOperations(),
    activeRuns: new ActiveConversationRuns(),
    historyGuard: new HistoryChangeGuard(),
    queueChanged: vi.fn(),
  }
  return { ...needs, organizer: new ConversationOrganizer(needs) }
}

test('a conversation goes where the user puts it', async () => {
  const { organizer, queue, queueChanged } = await openOrganizer()
  const [time, name] = [expect.any(String), 'A name']
  expect(await organizer.rename('home', 'talk', name)).toMatchObject({
    title: name,
    titleSource: 'user',
  })
  expect(await organizer.pin('home', 'talk', true)).toMatchObject({ pinnedAt: time })
  // Archiving takes away the pin that was set just before.
  expect(await organizer.archive('home', 'talk', true)).toMatchObject({
    archivedAt: time,
    pinnedAt: null,
  })
  // Queued so that moving to the trash has something to remove.
  await queue.enqueue('home', makeQueuedMessage())
  expect(await organizer.trash('home', 'talk')).toMatchObject({ trashedAt: time, archivedAt: time })
  // Exactly one notice: renaming, pinning and archiving have not touched the queue.
  expect(queueChanged.mock.calls).toEqual([['talk']])
  expect(await queue.list('home', 'talk')).toEqual([])
  // Clears the archive time too, so the conversation returns to the active ones and not to the
  // archive. The name given by the user stays.
  expect(await organizer.restore('home', 'talk')).toMatchObject({
    trashedAt: null,
    archivedAt: null,
    title: name,
  })
  expect(await organizer.setRead('home', 'talk', false)).toMatchObject({ unread: true })
  expect(await organizer.setRead('home', 'talk', true)).toMatchObject({ unread: false })
  await expect(organizer.pin('home', 'gone', true)).rejects.toMatchObject({ code: 'not-found' })
})

test('a running conversation and one that is being imported stay where they are', async () => {
  const { organizer, activeRuns, historyGuard } = await openOrganizer()
  activeRuns.begin(makeActiveRun(), 'And then?')
  const stopFirst = { message: 'Stop the active response before moving this conversation' }
  await expect(organizer.trash('home', 'talk')).rejects.toMatchObject(stopFirst)
  await expect(organizer.archive('home', 'talk', true)).rejects.toMatchObject(stopFirst)
  // While the guard is held even a rename is refused, which a running response alone does not
  // prevent.
  await historyGuard.run('home', async () => {
    await expect(organizer.rename('home', 'talk', 'x')).rejects.toMatchObject({ code: 'conflict' })
  })
  // The run is still active here, so this also shows that it blocks moving but not renaming.
  await expect(organizer.rename('home', 'talk', 'x')).resolves.toMatchObject({ title: 'x' })
})

test('the trash is emptied after 30 days, or when the user says so', async () => {
  // The extra minute puts the record of 30 days just past the limit, while that of 29 days stays
  // almost a day short of it.
  const thrownAway = (days: number) => ({
    conversationId: `${days}`,
    trashedAt: new Date(Date.now() - days * 24 * 60 * 60_000 - 60_000).toISOString(),
  })
  const records = [{}, thrownAway(29), thrownAway(30)]
  const { organizer, store, queue, unsent } = await openOrganizer(records)
  const ids = async () =>
    (await store.listMetadata('home')).map(({ conversationId }) => conversationId).sort()
  // A queued message and an unsent draft belong to the expired conversation, and have to go
  // together with it.
  await queue.enqueue('home', makeQueuedMessage({ conversationId: '30' }))
  await unsent.save('home', { conversationId: '30', text: 'Still to be sent', attachments: [] })
  await organizer.purgeExpiredTrash('home')
  expect(await ids()).toEqual(['29', 'talk'])
  expect(await queue.list('home', '30')).toEqual([])
  expect(await unsent.read('home', '30')).toBeUndefined()
  // Emptying by hand does not wait for the 30 days. It answers how many it removed: the one of 29
  // days, but not `talk`, which was never in the trash.
  expect(await organizer.emptyConversationTrash('home')).toBe(1)
  expect(await ids()).toEqual(['talk'])
})
