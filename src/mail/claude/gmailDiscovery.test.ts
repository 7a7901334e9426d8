/*
 * Checks how mail searches are divided, continued and worded, without any connector: all pages and
 * answers are made up here. The discovery tests feed pages into a state that
 * `advanceGmailDiscovery` changes in place, so the order of their calls matters. The others check
 * plain functions by their input and result, among them the search subject for Outlook and the
 * query that locates a thread.
 */
import { expect, test } from 'vitest'
import { outlookSearchSubject } from './findMovedMessages.ts'
import {
  advanceGmailDiscovery,
  type GmailSearchPage,
  gmailPartitionQuery,
  newGmailDiscovery,
  parseGmailDiscoveryState,
  parseGmailSearchPage,
  serializeGmailDiscovery,
} from './gmailDiscovery.ts'
import { gmailLocateQuery } from './locateGmailThreads.ts'
import { sanitizeMailCursor } from './searchMailbox.ts'

/**
 * These days are 19792 and 19794 since 1970; with a day's margin on both sides, the first part
 * runs from 19791 up to, but without, 19795.
 */
const window = {
  accountIdentity: 'mailbox',
  since: '2024-03-10T08:00:00Z',
  through: '2024-03-12T08:00:00Z',
}
/**
 * By default a page is full and has no token, which forces a split.
 */
const page = (changes: Partial<GmailSearchPage> = {}): GmailSearchPage => ({
  count: 50,
  estimate: 50,
  token: null,
  predicates: [],
  ...changes,
})

test('a full mailbox is divided until every part fits on a page, and the search gets to its end', () => {
  const state = newGmailDiscovery(window)
  const queries = new Set<string>()
  const from = (address: string) => ({ field: 'from' as const, address, exclude: false })
  const sender = page({ predicates: [from('ben@ortiz.example')] })
  // Four days split into halves down to single days, then each day by the one sender. That address
  // can't be used twice, so those parts are dropped: 1 + 2 + 4 + 8 = 15 searches. The limit of 100
  // only stops a loop that would never end.
  for (let search = 0; state.jobs.length > 0 && search < 100; search++) {
    queries.add(gmailPartitionQuery(state).replace(' -in:draft -in:trash -in:spam', ''))
    advanceGmailDiscovery(state, sender)
  }
  expect(serializeGmailDiscovery(state)).toBeNull()
  expect([...queries].slice(0, 5)).toEqual([
    'after:2024/03/09 before:2024/03/13',
    'after:2024/03/09 before:2024/03/11',
    'after:2024/03/09 before:2024/03/10',
    'after:2024/03/09 before:2024/03/10 from:ben@ortiz.example',
    'after:2024/03/09 before:2024/03/10 -from:ben@ortiz.example',
  ])
})

test('pages are followed once, and a gap is told', () => {
  const state = newGmailDiscovery({ ...window, through: window.since })
  expect(advanceGmailDiscovery(state, page({ token: 'next' }))).toBe(true)
  expect(state.jobs).toMatchObject([{ first: 19791, end: 19793, token: 'next' }])
  // The same page again: what lies behind it has to be found in another way.
  expect(advanceGmailDiscovery(state, page({ token: 'next' }))).toBe(true)
  // The two days 19791 and 19792 now stand apart, and both start again without a token.
  expect(state.jobs).toMatchObject([{ end: 19792, token: null }, { first: 19792 }])
  // One full day without predicates can't be divided, so it is given up and the result is false.
  expect(advanceGmailDiscovery(state, page())).toBe(false)
  // Three of three is a whole page, which finishes the last part.
  expect(advanceGmailDiscovery(state, page({ count: 3, estimate: 3 }))).toBe(true)
  expect(state.jobs).toEqual([])
})

test('a position holds for its own mailbox and time alone', () => {
  const cursor = serializeGmailDiscovery(newGmailDiscovery(window))
  expect(parseGmailDiscoveryState(cursor, window)?.jobs).toHaveLength(1)
  for (const other of [
    { accountIdentity: 'other' },
    { since: window.through },
    { through: undefined },
  ]) {
    expect(parseGmailDiscoveryState(cursor, { ...window, ...other })).toBeUndefined()
  }
  // The end 19795 becomes 919795, which lies outside the window although the scope still matches.
  const damaged = cursor!.replace('"end":', '"end":9')
  expect(parseGmailDiscoveryState(damaged, window)).toBeUndefined()
})

test('only addresses that a search takes for nothing else tell mail apart', () => {
  const messages = [
    { id: 'm1', sender: 'Ben <BEN@ortiz.example>', toRecipients: ['"x OR in:trash"@evil.example'] },
  ]
  // The estimate is a string here, so the count of threads takes its place.
  const answer = { threads: [{ id: 't1', messages }], resultCountEstimate: '201' }
  expect(parseGmailSearchPage(answer)).toEqual({
    count: 1,
    estimate: 1,
    token: null,
    predicates: [{ field: 'from', address: 'ben@ortiz.example', exclude: false }],
  })
  expect(parseGmailSearchPage({ threads: [{}] })).toBeUndefined()
})

test.each([
  ['RE: Plan for May (3 items)', 'Plan for May'],
  ['Fwd: Re: Plan', 'Re: Plan'],
  ['Regarding: Plan', 'Regarding: Plan'],
])('Outlook finds %s by %s', (subject, query) => {
  expect(outlookSearchSubject(subject)).toBe(query)
})

test('a thread is looked for around the time that its id tells', () => {
  const now = Date.parse('2030-05-02T00:00:00Z')
  // Does the reverse of the query's reading: the milliseconds stand above the lowest 20 bits.
  const id = (BigInt(Date.parse('2030-05-01T12:00:00Z')) << 20n).toString(16).padStart(16, '0')
  expect(gmailLocateQuery([id], now)).toBe('in:anywhere after:2030/04/30 before:2030/05/03')
  // A single id without a readable time takes the dates from the whole query.
  expect(gmailLocateQuery([id, 'thread-1'], now)).toBe('in:anywhere')
})

test("a model's position is kept without its reasons", () => {
  const unfinished = [{ folder: 'Inbox', resumeAfterThreadId: 't1' }]
  const cursor = JSON.stringify({ pagesUsed: 2, reason: 'Limit', unfinished })
  expect(sanitizeMailCursor(cursor, true)).toBe('{"unfinished":[{"folder":"Inbox"}]}')
  expect(sanitizeMailCursor('{"pageLimit":2}', false)).toBeNull()
  expect(sanitizeMailCursor('token', true)).toBe('token')
})
