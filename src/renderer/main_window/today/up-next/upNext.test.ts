/*
 * Tests the choice of the next meeting and the texts that describe it, without rendering the
 * panel. Small builders make events and calendars around 11 March 2026, and the time now is passed
 * in, so the real clock plays no part. The first table runs one list of events at several times;
 * the second describes single events at 09:30.
 */
import { expect, test } from 'vitest'
import type { CalendarEvent, CalendarSnapshot } from '../../../../shared/records/calendar.ts'
import { describeMeeting } from './describeMeeting.ts'
import { pickNextMeeting } from './pickNextMeeting.ts'

const timezone = 'Europe/Copenhagen'

/** An event from one time of March 2026 to another; days alone take the whole day. */
const makeEvent = (title: string, from: string, to: string, facts: Partial<CalendarEvent> = {}) => {
  // A colon means a clock time. '11 09:00' becomes 2026-03-11T09:00:00+01:00, while '10' becomes
  // the bare date 2026-03-10.
  const allDay = !from.includes(':')
  const time = (text: string) => {
    const [day, clock] = text.split(' ') as [string, string?]
    return `2026-03-${day}${clock ? `T${clock}:00+01:00` : ''}`
  }
  // The title doubles as the key, so 'First of two' sorts before 'Second of two' at the same
  // start. The cast allows for fields that these tests leave out.
  return {
    eventKey: title,
    accountId: 'work',
    title,
    allDay,
    timezone,
    start: time(from),
    end: time(to),
    attendees: [],
    joinUrl: null,
    ...facts,
  } as unknown as CalendarEvent
}

/**
 * Two accounts are known, so an event under any other account id must be ignored. The range can
 * start on another day while today stays the 11th.
 */
const makeCalendar = (events: CalendarEvent[], from = '2026-03-11') =>
  ({
    range: { from, to: '2026-03-18' },
    timezone,
    today: '2026-03-11',
    events,
    accounts: [
      { accountId: 'work', address: 'anna@birkholm.example', freshness: 'current' },
      { accountId: 'museum', address: 'anna@museum.example', freshness: 'current' },
    ],
  }) as unknown as CalendarSnapshot

/**
 * The fixed offset is right for Copenhagen here, as summer time begins only on 29 March 2026.
 */
const at = (clock: string) => Date.parse(`2026-03-11T${clock}:00+01:00`)

/**
 * Out of order on purpose of the test: the later key stands before the earlier one. The event of
 * the removed account starts at 10:30, so it would win at 10:00 if accounts were not checked.
 */
const day = [
  makeEvent('Early', '11 09:00', '11 10:00'),
  makeEvent('Second of two', '11 11:00', '11 12:00'),
  makeEvent('First of two', '11 11:00', '11 12:00'),
  makeEvent('Fair', '10', '13'),
  makeEvent('Journey', '11 08:00', '12 10:00'),
  makeEvent('Of a removed account', '11 10:30', '11 11:00', { accountId: 'gone' }),
]

// At 12:00 the two meetings have just ended, which leaves the fair and the journey; the fair wins
// because its first day is the 10th. With a range from the 12th, the same two remain, since both
// reach into that day.
test.each([
  { name: 'a meeting that runs', now: '09:30', expected: 'Early' },
  { name: 'the next one, of two by their keys', now: '10:00', expected: 'First of two' },
  { name: 'what takes days, when no meeting is left', now: '12:00', expected: 'Fair' },
  { name: 'another day has not begun', now: '12:00', from: '2026-03-12', expected: 'Fair' },
])('up next is $name', ({ now, from, expected }) => {
  expect(pickNextMeeting(makeCalendar(day, from), at(now))?.title).toBe(expected)
})

// The end of an all-day event is the day after its last: the fair from '10' to '13' is shown as 10
// to 12 March, and the holiday from '11' to '12' as one day. In the second case both own addresses
// are left out, one of them despite its capital letter.
test.each([
  {
    event: makeEvent('', '11 09:00', '11 10:00', {
      attendees: ['Ben Ortiz <ben@bygg.example>', 'emma@birkholm.example', 'C', 'D', 'E'],
    }),
    expected: {
      status: 'In progress',
      time: '9:00 AM',
      zone: 'GMT+1',
      date: 'Wed, Mar 11',
      title: 'Untitled meeting',
      attendees: 'Ben Ortiz, emma@birkholm.example, C +2 more',
      account: 'anna@birkholm.example',
    },
  },
  {
    event: makeEvent('Later today', '11 15:00', '11 16:00', {
      attendees: ['Anna@birkholm.example', 'anna@museum.example', 'emma@birkholm.example'],
      attendeeNames: { 'emma@birkholm.example': 'Emma Novak' },
    }),
    expected: { status: 'Today', date: 'Wed, Mar 11', attendees: 'Emma Novak' },
  },
  {
    event: makeEvent('Tomorrow', '12 15:00', '12 16:00'),
    expected: { status: 'Thu, Mar 12', date: null },
  },
  {
    event: makeEvent('Fair', '10', '13'),
    expected: { status: 'Ongoing', time: 'All day', zone: null, date: 'Tue, Mar 10 – Thu, Mar 12' },
  },
  {
    event: makeEvent('Holiday', '11', '12'),
    expected: { status: 'Today', time: 'All day', date: 'Wed, Mar 11' },
  },
  {
    event: makeEvent('Journey', '11 08:00', '12 10:00'),
    expected: { status: 'Ongoing', time: 'Multi-day', date: 'Wed, Mar 11 – Thu, Mar 12' },
  },
])('$event.title is $expected.status', ({ event, expected }) => {
  // At 09:30 the untitled meeting and the journey are under way, while the one at 15:00 is still
  // to come.
  const facts = describeMeeting(event, makeCalendar([event]), at('09:30'))
  // Some systems write a narrow space before "AM".
  const texts = JSON.parse(JSON.stringify(facts).replaceAll('\u202f', ' '))
  // Compares only the fields that a case lists, so each case can leave out what it is not about.
  expect(texts).toMatchObject(expected)
})
