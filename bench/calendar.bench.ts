/*
 * Measures three costs of the calendar: saving a page of a scan, answering for one week, and
 * handing a large answer to the window. A temporary store is filled with three accounts of 1,700
 * events, and the state read back from it feeds the later queries. Each cost stands beside the
 * least work that the same data would need.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { queryCalendar } from '../src/calendar/refresh/queryCalendar.ts'
import { CalendarStateStore } from '../src/calendar/state/CalendarStateStore.ts'
import { ChannelContract } from '../src/shared/contract/ChannelContract.ts'
import { readAnswer } from '../src/shared/contract/readAnswer.ts'
import type { CalendarEvent, CalendarScanProgress } from '../src/shared/records/calendar.ts'
import { makeEvents } from './makeEvents.ts'
import { medianTimes, report } from './report.ts'

// Two calendars and one of an earlier account, each with half a year of a busy person's meetings.
const folder = await mkdtemp(join(tmpdir(), 'tavrin-bench-'))
const store = new CalendarStateStore(folder)
const accounts = ['google', 'outlook', 'earlier']
const events = accounts.map((account) => makeEvents(account, 1700))
for (const [index, account] of accounts.entries()) {
  await store.updateAccount(account, (state) => ({ ...state, events: events[index]! }))
}
const state = await store.read()

let page = 0
const found: CalendarEvent[] = []
const [save, stringify] = await medianTimes(
  11,
  () => {
    // The scan grows by 100 events a call, and a save carries all that were found so far. The
    // third call adds page-2 and stores 300 events with the cursor 3. Spreading the account below
    // keeps its 1,700 earlier events in the file as well.
    found.push(...makeEvents(`page-${page++}`, 100))
    const progress: CalendarScanProgress = {
      sourceIdentityKey: 'google',
      events: [...found],
      cancelled: [],
      cursor: `${page}`,
      offset: 0,
      complete: false,
    }
    const scanCheckpoint = { scope: 'a'.repeat(64), updatedAt: new Date().toISOString(), progress }
    return store.updateAccount('google', (account) => ({ ...account, scanCheckpoint }))
  },
  () => void JSON.stringify(state),
)
report('Saving a page of a scan, against making the text of the file', save, stringify, 2)

const range = { from: '2030-03-04', to: '2030-03-11' }
const listed = accounts.map((accountId) => ({
  accountId,
  identityKey: accountId,
  label: accountId,
  address: null,
  connectorId: 'google-calendar' as const,
  role: 'work' as const,
}))
const question = { range, timezone: 'Europe/Berlin', now: new Date('2030-03-04T08:00:00Z') }
/**
 * Dates without a time are parsed as midnight UTC.
 */
const [from, to] = [Date.parse(range.from), Date.parse(range.to)]
/**
 * Overlapping is enough: a meeting from 23:00 on 3 March to 01:00 on 4 March counts, while one
 * that ends exactly at the start of the range does not.
 */
const isInRange = ({ start, end }: CalendarEvent) =>
  Date.parse(start) < to && Date.parse(end) > from
const [query, filter] = await medianTimes(
  101,
  () => void queryCalendar(state, listed, question),
  () => void Object.values(state.accounts).map((account) => account.events.filter(isInRange)),
)
report('A week for the page, against finding its meetings', query, filter, 3)

// More than any month has, so that nothing holds up somebody who types.
const all = { ...queryCalendar(state, listed, question), events: events.flat() }
const { response } = ChannelContract['calendar.get']
const [hand, write] = await medianTimes(
  21,
  () => void JSON.stringify(readAnswer(response, all)),
  () => void JSON.stringify(all),
)
report('Handing 5,000 meetings to the window, against their JSON', hand, write, 1)
await rm(folder, { recursive: true })
