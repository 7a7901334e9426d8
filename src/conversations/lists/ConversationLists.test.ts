/*
 * Checks what lists, sidebar, paging, search and the reading of one conversation answer, over
 * stores that each test fills for itself. A helper builds the lists with their collaborators and
 * completes partial requests through the request schema, so that a test names only what it is
 * about. Within a test the order of lines matters, since later expectations build on the records
 * and runs that earlier lines left behind.
 */
import { expect, test } from 'vitest'
import {
  makeActiveRun,
  makeConversation,
  makeConversationRecord,
  makeExchange,
  makeRun,
} from '../../../test/support/conversations.ts'
import { makeConversationStores } from '../../../test/support/makeConversationStores.ts'
import {
  type ConversationListRequest,
  type ConversationRecord,
  conversationListRequestSchema,
} from '../../shared/records/conversations.ts'
import { ConversationOperations } from '../ConversationOperations.ts'
import { ActiveConversationRuns } from '../runs/ActiveConversationRuns.ts'
import { CancellableQueries } from './CancellableQueries.ts'
import { ConversationLists } from './ConversationLists.ts'

/**
 * Nothing can abort this one; it serves the calls where cancelling is not the point.
 */
const signal = new AbortController().signal
/**
 * The moment that many days before now, so that the filters by last activity give the same result
 * on whatever day the tests run.
 */
const at = (day: number) => new Date(Date.now() - day * 24 * 60 * 60_000).toISOString()

async function openLists(records: Partial<ConversationRecord>[] = []) {
  const { store } = await makeConversationStores()
  for (const facts of records) await store.createRecord(makeConversation(1, facts))
  const activeRuns = new ActiveConversationRuns()
  const lists = new ConversationLists({
    store,
    activeRuns,
    operations: new ConversationOperations(),
  })
  const list = async (request: Partial<ConversationListRequest> = {}) => {
    // The schema fills in what the test leaves out, as the bare `{}` of the first case below
    // shows.
    const whole = conversationListRequestSchema.parse(request)
    const page = await lists.listConversations('home', whole, signal)
    return { ...page, ids: page.items.map(({ conversationId }) => conversationId) }
  }
  return { store, activeRuns, lists, list }
}

test('a list holds what its filters let through, in the order that was asked for', async () => {
  const { lists, list } = await openLists([
    { conversationId: 'a', title: 'Ärger', updatedAt: at(1), attention: 'failed' },
    // The same moment as that of "d", told in another zone.
    { conversationId: 'b', title: 'zebra', updatedAt: '2030-01-02T01:00:00+01:00' },
    {
      conversationId: 'd',
      title: 'Bread',
      updatedAt: '2030-01-02T00:00:00Z',
      manuallyUnread: true,
    },
    { conversationId: 'p', title: 'Pinned', updatedAt: at(100), pinnedAt: at(1) },
    { conversationId: 'q', title: 'Pinned later', updatedAt: at(200), pinnedAt: at(0) },
    { conversationId: 'x', title: 'Archived', archivedAt: at(1), pinnedAt: at(1) },
    { conversationId: 'y', title: 'Thrown away', archivedAt: at(1), trashedAt: at(1) },
  ])
  // Each string joins the ids in the expected order. In the first case "q" leads "p" because it
  // was pinned later, although its last activity is older. By title "Ärger" comes before "Bread",
  // which a comparison by character codes would not give. With 90 days "p" and "q" drop out, being
  // 100 and 200 days old. "y" is both archived and trashed, and shows in the trash alone.
  const cases: [Partial<ConversationListRequest>, string][] = [
    [{}, 'qpbda'],
    [{ prioritizePinned: false, sort: 'oldest' }, 'qpabd'],
    [{ pinned: 'exclude', sort: 'title' }, 'adb'],
    [{ pinned: 'only' }, 'qp'],
    [{ lastActivity: '90d', pinned: 'include' }, 'bda'],
    [{ readState: 'unread' }, 'd'],
    [{ readState: 'attention' }, 'a'],
    [{ scope: 'archived' }, 'x'],
    [{ scope: 'trash' }, 'y'],
  ]
  for (const [request, ids] of cases) expect((await list(request)).ids.join('')).toBe(ids)

  // The seven days hold for the recent part only: "p" and "q" are far older and still appear among
  // the pinned.
  const asked = { lastActivity: '7d', sort: 'recent', readState: 'all' } as const
  const sidebar = await lists.listSidebarConversations('home', asked, signal)
  const ids = (rows: typeof sidebar.recent) => rows.map((row) => row.conversationId).join('')
  expect([ids(sidebar.pinned), ids(sidebar.recent)]).toEqual(['qp', 'bda'])

  const queries = new CancellableQueries()
  const cancelled = queries.runCancellableQuery('id', (signal) =>
    lists.listSidebarConversations('home', asked, signal),
  )
  // Starting a second query under the same id aborts the first, which then rejects with the abort
  // reason. The second must not be touched by the first one's clean-up.
  const next = queries.runCancellableQuery('id', async () => 'found')
  await expect(cancelled).rejects.toMatchObject({ code: 'cancelled' })
  expect(await next).toBe('found')
  // Both queries have ended, so nothing is left under the id.
  expect(queries.cancel('id')).toBe(false)
})

test('pages follow each other without a gap, also when the last row has gone', async () => {
  const records = [1, 2, 3, 4, 5].map((day) => ({ conversationId: `${day}`, updatedAt: at(day) }))
  const { store, list } = await openLists(records)
  const first = await list({ limit: 2 })
  expect(first).toMatchObject({ ids: ['1', '2'], total: 5 })
  // This was the last row of the first page, the place where the second page has to go on. That
  // page must still begin with "3", neither repeating nor skipping a row.
  await store.deletePermanently('home', '2')
  const second = await list({ limit: 2, cursor: first.nextCursor })
  expect(second.ids).toEqual(['3', '4'])
  expect(await list({ limit: 2, cursor: second.nextCursor })).toMatchObject({
    ids: ['5'],
    nextCursor: null,
  })
  // The first two keep the cursor and change the order that it was made for; the third replaces
  // the cursor itself, as `other` is spread last. Each is refused rather than answered with rows
  // from a wrong place.
  for (const other of [
    { sort: 'title' },
    { prioritizePinned: false },
    { cursor: 'e30' },
  ] as const) {
    const request = list({ cursor: first.nextCursor, ...other })
    await expect(request).rejects.toMatchObject({ code: 'validation-failed' })
  }
})

test('a search finds titles and messages, new ones too, and shows the place', async () => {
  const { store, list } = await openLists([
    { conversationId: 'title', title: 'Answer 0 in a title' },
  ])
  // Long enough on both sides that the excerpt has to be cut at either end.
  const before = 'x'.repeat(500)
  const events = makeExchange(0, `${before} the Needle\n  lies here ${before}`)
  const metadata = makeConversationRecord({ conversationId: 'message', updatedAt: at(0) })
  await store.createRecord({ metadata, events })

  // The spaces and capitals of the request must not matter.
  const { searchMatch } = (await list({ text: ' NEEDLE ' })).items[0]!
  expect(searchMatch).toMatchObject({ field: 'message', target: { runId: 'run-0', sequence: 0 } })
  expect(searchMatch!.excerpt).toMatch(/^…x+ the Needle lies here x+…$/)
  // 220 characters of text and the two ellipses.
  expect(searchMatch!.excerpt).toHaveLength(222)
  const both = await list({ text: 'answer 0' })
  expect(both.items.map((row) => row.searchMatch!.field)).toEqual(['title', 'message'])

  // Searching once before the text exists shows that the later search does not answer from what an
  // earlier one has seen.
  expect((await list({ text: 'question 7' })).ids).toEqual([])
  await store.appendEvents('home', 'message', makeExchange(7))
  expect((await list({ text: 'question 7' })).ids).toEqual(['message'])

  // An excerpt normally shows the words without their Markdown. The address of a link is missing
  // from those words, so a hit inside it has to show the Markdown itself.
  const answer = '## Terms\n\n- **Price**: see [the offer](https://oak.example/2437)'
  await store.appendEvents('home', 'message', makeExchange(8, answer))
  const shown = async (text: string) => (await list({ text })).items[0]!.searchMatch!.excerpt
  expect(await shown('price')).toBe('Terms Price: see the offer')
  expect(await shown('oak.example')).toContain('[the offer](https://oak.example/2437)')
})

test('an answer that was cut off has an end when it is read, unless it still runs', async () => {
  const { store, activeRuns, lists, list } = await openLists([{ conversationId: 'talk' }])
  const started = makeRun('run-1', [
    { type: 'user', text: 'And then?' },
    { type: 'assistant', text: 'Then ', partial: true },
  ])
  // The run has to be known as active before the page is read, or its unfinished answer would be
  // given an end at once.
  activeRuns.begin(makeActiveRun({ runId: 'run-1' }), 'And then?')
  for (const event of started) await store.appendRunEvent('home', 'talk', event)

  const request = { direction: 'latest', cursor: null, limit: 20, markRead: true } as const
  const running = await lists.readConversationPage('home', 'talk', request)
  expect(running).toMatchObject({ totalRuns: 2, hasOlder: false, summary: { status: 'active' } })
  // The first three events belong to the exchange that the record came with. Those of the running
  // answer follow unchanged.
  expect(running.events.slice(3)).toEqual(started)
  activeRuns.end('run-1')
  const ended = await lists.readConversationPage('home', 'talk', request)
  expect(ended.summary).toMatchObject({ status: 'failed', unread: false })
  // The added event takes the next number after 0 and 1, and the time of the last event rather
  // than that of the reading.
  expect(ended.events.at(-1)).toMatchObject({
    type: 'failed',
    code: 'cancelled',
    sequence: 2,
    occurredAt: started[1]!.occurredAt,
  })
  expect((await list()).items[0]!.status).toBe('failed')

  await store.create(makeConversationRecord({ conversationId: 'silent' }))
  // A conversation without events is left out, until a run begins in it.
  expect((await list()).ids).toEqual(['talk'])
  activeRuns.begin(makeActiveRun({ conversationId: 'silent' }), 'Hello')
  expect((await list()).ids).toContain('silent')
  await expect(lists.readConversationPage('home', 'none', request)).rejects.toMatchObject({
    code: 'not-found',
  })
})
