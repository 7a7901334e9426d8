import { expect, test } from 'vitest'
import { makeCalendarAccount } from '../../../test/support/openCalendar.ts'
import type { CalendarAccountState, CalendarEvent } from '../../shared/records/calendar.ts'
import { defaultRunProfile } from '../../shared/records/runProfiles.ts'
import type { CalendarScanResult } from '../sources/CalendarSource.ts'
import { applyCalendarScan } from './applyCalendarScan.ts'

const account = makeCalendarAccount('google')
const range = { from: '2030-05-01', to: '2030-05-08' }

/** "2 lunch" is an event named "lunch" on the second of May. */
function makeEvents(names: string[], fields: Partial<CalendarEvent> = {}) {
  return names.map((name): CalendarEvent => {
    const [day, id = ''] = name.split(' ')
    const date = `2030-05-${day!.padStart(2, '0')}`
    return {
      eventKey: name,
      accountId: 'google',
      calendarId: 'primary',
      providerEventId: id,
      title: name,
      allDay: false,
      timezone: 'Europe/Berlin',
      location: null,
      attendees: [],
      start: `${date}T08:00:00Z`,
      end: `${date}T09:00:00Z`,
      recurring: false,
      joinUrl: null,
      openUrl: null,
      sourceIdentityKey: 'claude',
      ...fields,
    }
  })
}

const stored = makeEvents(['2 lunch', '3 review', '20 board'])

async function apply(result: Partial<CalendarScanResult>, events = stored) {
  const state: CalendarAccountState = {
    identityKey: 'identity-1',
    events,
    coverage: [],
    lastAttemptAt: null,
    issue: null,
  }
  return applyCalendarScan(state, {
    account,
    range,
    timezone: 'Europe/Berlin',
    refreshedAt: '2030-05-01T08:00:00.000Z',
    profile: defaultRunProfile('anthropic'),
    result: {
      sourceIdentityKey: 'claude',
      events: [],
      cancelled: [],
      cursor: null,
      offset: 0,
      complete: true,
      ...result,
    },
  })
}

const cancelled = [{ calendarId: 'primary', providerEventId: 'lunch', start: null }]

test.each([
  {
    name: 'a whole range replaces what was there, and nothing else',
    result: { events: makeEvents(['2 lunch', '4 visit']) },
    titles: ['20 board', '2 lunch', '4 visit'],
  },
  {
    name: 'a meeting that has moved is there once',
    result: { complete: false, events: makeEvents(['5 lunch']) },
    titles: ['3 review', '20 board', '5 lunch'],
  },
  {
    name: 'the meetings of a series may share their name',
    result: { complete: false, events: makeEvents(['4 review', '5 review'], { recurring: true }) },
    titles: ['2 lunch', '3 review', '20 board', '4 review', '5 review'],
  },
  {
    name: 'a cancelled meeting goes',
    result: { complete: false, cancelled },
    titles: ['3 review', '20 board'],
  },
  {
    name: 'an entry that became unreadable stays as it was',
    result: { unreadable: cancelled },
    titles: ['2 lunch', '20 board'],
  },
  {
    name: 'an unfinished read with another AI changes nothing',
    result: {
      complete: false,
      sourceIdentityKey: 'chatgpt',
      cancelled,
      events: makeEvents(['4 visit'], { sourceIdentityKey: 'chatgpt' }),
    },
    titles: ['2 lunch', '3 review', '20 board'],
  },
])('$name', async ({ result, titles }) => {
  const { events } = await apply(result)
  expect(events.map(({ title }) => title)).toEqual(titles)
})

test('what ended more than half a year ago is forgotten', async () => {
  const dates = ['2029-10-31', '2029-11-01']
  const old = dates.flatMap((date) =>
    makeEvents([`1 ${date}`], { start: `${date}T08:00:00Z`, end: `${date}T09:00:00Z` }),
  )
  const { events } = await apply({}, old)
  expect(events.map(({ providerEventId }) => providerEventId)).toEqual(['2029-11-01'])
})
