/*
 * Exercises the refresh service through openCalendar, whose callback plays the calendar tool and
 * whose clock the tests move by hand. The callback gives a page of events, an odd value or a
 * thrown error; the tests then look at the refresh result, the titles in the copy and the calls
 * gathered in asked. They cover paging over several turns, saving on the way, leaving a busy
 * account alone, sharing one read, and which accounts a work may read.
 */
import { readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import {
  type CalendarInput,
  makeCalendarAccount,
  openCalendar,
} from '../../../test/support/openCalendar.ts'
import { RetryAllowance } from '../../runtime/stages/RetryAllowance.ts'
import type { AcquisitionScope } from '../../shared/node/supervision/acquisitionScope.ts'
import { CalendarStateStore } from '../state/CalendarStateStore.ts'

const hour = 60 * 60_000
/**
 * Counts minutes from the present moment, taken anew at each call, so the same index gives later
 * times later on.
 */
const at = (index: number) => new Date(Date.now() + index * 60_000)
const makeEvent = (index: number) => ({
  id: `event-${index}`,
  summary: `Meeting ${index}`,
  start: at(index).toISOString(),
  end: at(index + 1).toISOString(),
})
const failure = (status: number, headers = {}) =>
  Object.assign(new Error(`Request failed with status ${status}`), { status, headers })

/** So many pages with one event each; the position is the number of the page. */
const pages = (count: number) => (input: CalendarInput) => {
  // With a count of 3, the calls without a token, with 1 and with 2 give events 0, 1 and 2; the
  // last page has a null token, which ends the reading.
  const page = Number(input.next_page_token ?? 0)
  const next = page + 1 < count ? `${page + 1}` : null
  return { events: [makeEvent(page)], next_page_token: next }
}

test('a long calendar is read over several turns, and anew once its position has expired', async () => {
  const answer = pages(25)
  let isExpired = false
  const { refresh, titles, asked, service, clock } = await openCalendar((input) => {
    // Only a call that brings a position can fail, and it clears the flag, so the new start from
    // the first page is answered again.
    if (!isExpired || !input.next_page_token) return answer(input)
    isExpired = false
    throw failure(410)
  })
  expect(await refresh()).toMatchObject({ outcome: 'partial', remainingAccounts: ['google'] })
  // An account read only in part is stale but has no issue, since nothing has failed.
  const { accounts } = await service.query(service.defaultRange)
  expect(accounts).toMatchObject([{ freshness: 'stale', issue: null }])

  isExpired = true
  await clock.advance(hour / 2)
  expect(await refresh()).toMatchObject({ outcome: 'partial' })
  expect(await refresh()).toMatchObject({ outcome: 'completed', events: 25 })
  const positions = asked.map(({ next_page_token }) => next_page_token ?? '0')
  // The first turn took pages 0 to 19. The second asked for 20, got the 410 and began again at 0,
  // so it ended partial too and a third turn was needed for all 25.
  expect(positions.slice(20, 23)).toEqual(['20', '0', '1'])
  expect(await titles()).toHaveLength(25)
})

test.each([
  { name: 'quickly are saved once', seconds: 1, saves: 1 },
  { name: 'slowly are kept on the way', seconds: 12, saves: 5 },
])('pages that come $name', async ({ seconds, saves }) => {
  const { refresh, clock } = await openCalendar(async (input) => {
    await clock.advance(seconds * 1000)
    return pages(5)(input)
  })
  // A spy on the prototype sees the calls of whichever store openCalendar has made. It is restored
  // even when an assertion below fails.
  const update = vi.spyOn(CalendarStateStore.prototype, 'updateAccount')
  onTestFinished(() => update.mockRestore())
  expect(await refresh()).toMatchObject({ outcome: 'completed', events: 5 })
  expect(update).toHaveBeenCalledTimes(saves)
})

test('a source that wants to be left alone keeps its meetings, and no other source back', async () => {
  let isBusy = false
  const opened = await openCalendar(
    (_, toolName) => {
      if (isBusy && toolName.includes('google')) throw failure(429, { 'retry-after': '3600' })
      return { events: [makeEvent(1)] }
    },
    [makeCalendarAccount('google'), makeCalendarAccount('outlook')],
  )
  const { refresh, titles, asked, clock, service } = opened
  await refresh()
  isBusy = true
  const failed = { outcome: 'partial', completedAccounts: ['outlook'], failed: ['google'] }
  const busy = { accountId: 'google', code: 'usage-exhausted', retryNotBefore: expect.any(String) }
  for (const day of ['2030-05-01', '2030-05-02']) {
    // The last digit is replaced, which gives 1 to 9 May and then 2 to 9 May: another range does
    // not make the account available sooner.
    const range = { from: day, to: `${day.slice(0, -1)}9` }
    expect(await refresh({ range })).toMatchObject({ ...failed, failures: [busy] })
  }
  // Two calls in the first refresh, two on the first busy day, then outlook alone: 2 + 2 + 1 = 5.
  expect(asked).toHaveLength(5)
  expect(await titles()).toEqual(['Meeting 1', 'Meeting 1'])
  const { accounts } = await service.query(service.defaultRange)
  expect(accounts).toMatchObject([
    { freshness: 'stale', issue: expect.stringContaining('Check the account in Settings') },
    { freshness: 'current', issue: null },
  ])
  isBusy = false
  // 61 minutes are just past the 3600 seconds of retry-after, so google is asked again.
  clock.set(at(61).toISOString())
  expect(await refresh()).toMatchObject({ outcome: 'completed' })
})

test('one work reads a calendar once, whoever asks at the same time', async () => {
  const { refresh, asked, changes, clock } = await openCalendar(() => ({ events: [makeEvent(1)] }))
  const collectionOperation = 'a'.repeat(64)
  const collect = () => refresh({ collectionOperation })
  // Both collect calls name the same work and share one answer object. The plain refresh names
  // none, waits and reads for itself, hence two calls and two changes.
  const [one, other] = await Promise.all([collect(), collect(), refresh()])
  expect(other).toBe(one)
  expect(asked).toHaveLength(2)
  expect(changes).toHaveLength(2)

  // The last refresh belonged to no work.
  await collect()
  await clock.advance(hour / 2)
  // Half an hour later the same work gets the reading it already has, with its older observation
  // time, so asked stays at 3.
  const again = await collect()
  expect(again).toMatchObject({ outcome: 'completed', events: 1 })
  expect(Date.parse(again.accountObservedAt.google!)).toBeLessThan(clock.now().getTime())
  expect(asked).toHaveLength(3)
  // By now that reading is 90 minutes old, and the same work reads anew.
  await clock.advance(hour)
  await collect()
  expect(asked).toHaveLength(4)
})

test('answers that nobody can read delete nothing', async () => {
  let answer: unknown = { events: [makeEvent(1), makeEvent(2)] }
  const { refresh, titles } = await openCalendar(() => answer)
  await refresh()
  // Three kinds of unreadable answer: a page with no usable event, text instead of a page, and
  // has_more without a position to go on from.
  for (const odd of [
    {
      events: [
        { id: 'event-1', when: 'soon' },
        { id: 'event-2', when: 'late' },
      ],
    },
    'The calendar is being moved.',
    { events: [makeEvent(1)], has_more: true },
  ]) {
    answer = odd
    expect(await refresh()).toMatchObject({ completedAccounts: [], failed: ['google'] })
    expect(await titles()).toEqual(['Meeting 1', 'Meeting 2'])
  }
  // One readable event is enough for the account to complete; event-2 is named but unreadable and
  // keeps its earlier copy.
  answer = { events: [makeEvent(1), { id: 'event-2', when: 'late' }] }
  expect(await refresh()).toMatchObject({ outcome: 'completed' })
  expect(await titles()).toEqual(['Meeting 2', 'Meeting 1'])
  // An empty list is a readable answer, so this time the meetings do go.
  answer = { events: [] }
  await refresh()
  expect(await titles()).toEqual([])
})

test('a damaged copy is set aside and made anew', async () => {
  const { refresh, titles, folder } = await openCalendar(() => ({ events: [makeEvent(1)] }))
  await refresh()
  const state = join(folder, '.tav', 'calendar', 'v1')
  // The JSON breaks off in the middle: the query then finds no meetings instead of failing.
  await writeFile(join(state, 'state.json'), '{"version":1,"acc')
  expect(await titles()).toEqual([])
  await refresh()
  expect(await titles()).toEqual(['Meeting 1'])
  expect(await readdir(state)).toEqual(['state.json', 'state.json.damaged'])
})

test('a calendar that two accounts reach is read by the second when the first fails', async () => {
  let count = 0
  const first = makeCalendarAccount('google')
  // The two addresses differ only in case and a leading space, so the accounts count as one
  // calendar.
  const { refresh, asked } = await openCalendar(() => {
    if (count++ === 0) throw new Error('Broken')
    return { events: [makeEvent(1)] }
  }, [first, { ...makeCalendarAccount('google-2'), address: ` ${first.address!.toUpperCase()}` }])
  expect(await refresh()).toMatchObject({ outcome: 'completed', accounts: 1, events: 1 })
  expect(asked).toHaveLength(2)
})

test('a work reads the accounts that its first turn has found', async () => {
  const google = makeCalendarAccount('google')
  const unverified = { ...google, address: null, identityKey: 'unverified' }
  const accounts = [unverified, makeCalendarAccount('outlook')]
  const { refresh, clock } = await openCalendar(() => ({ events: [makeEvent(1)] }), accounts)
  let admitted: AcquisitionScope | undefined
  // Keeps the first scope and gives it back on later calls, so the second work is held to what the
  // first one found.
  const capture = async (_: string, scope: AcquisitionScope) => (admitted ??= scope)
  const execution = {
    now: () => clock.now(),
    deadlineAt: clock.now().getTime() + hour,
    retries: new RetryAllowance(),
    acquisitionScopes: { capture, resolveCalendar: () => Promise.reject(new Error('Not asked')) },
  }
  const collect = (work: string) => refresh({ execution, collectionOperation: work.repeat(64) })
  await collect('a')
  // Meanwhile another routine has found out whose calendar the first one is.
  accounts.splice(0, 2, google, makeCalendarAccount('google-new'))
  // google still matches under its new identity key because it was admitted without an address.
  // google-new was not admitted and is not read; outlook was, but is gone.
  expect(await collect('b')).toMatchObject({
    completedAccounts: ['google'],
    failures: [{ accountId: 'outlook', code: 'source-unavailable' }],
  })
})

test('an account whose address becomes known is read again under its identity', async () => {
  const account = makeCalendarAccount('google')
  // The slice leaves just the unverified entry, while the array's type still allows the known
  // account that replaces it.
  const accounts = [{ ...account, address: null, identityKey: 'unverified' }, account].slice(0, 1)
  const { refresh, titles } = await openCalendar(() => {
    // The identity changes during the tool call, when the refresh has already chosen its account.
    accounts[0] = account
    return { events: [makeEvent(1)] }
  }, accounts)
  expect(await refresh()).toMatchObject({ outcome: 'completed' })
  expect(await titles()).toEqual(['Meeting 1'])
})
