/*
 * Checks the calendar rules at their edges: which ranges and event timings the schemas accept,
 * which local days an event touches, and how instants and months map to dates. Schema cases go
 * through `safeParse` and compare the complete list of issue messages, so an extra or missing
 * message fails too. The date cases name their time zones, so the machine's own zone does not
 * affect them.
 */
import { describe, expect, test } from 'vitest'
import {
  type CalendarEvent,
  calendarEventSchema,
  calendarRangeSchema,
  localDateOfInstant,
  monthGridRange,
  overlapsRange,
} from './calendar.ts'
import { dashboardDateContextSchema } from './dashboardDate.ts'

/**
 * A valid timed event from 08:00Z to 09:00Z. Overrides are spread last, so a case that sets only
 * `end` is still measured against the 08:00Z start.
 */
const makeEvent = (fields: Partial<CalendarEvent> = {}): CalendarEvent => ({
  eventKey: 'event',
  accountId: 'account',
  calendarId: 'primary',
  providerEventId: 'provider-event',
  title: 'Review',
  allDay: false,
  start: '2024-05-01T08:00:00Z',
  end: '2024-05-01T09:00:00Z',
  timezone: 'Europe/Berlin',
  location: null,
  attendees: [],
  joinUrl: null,
  openUrl: null,
  recurring: false,
  ...fields,
})

/**
 * A successful parse gives an empty list, so expecting `[]` means that the input is valid.
 */
const messages = (result: { error?: { issues: { message: string }[] } }) =>
  result.error?.issues.map(({ message }) => message) ?? []

// 2024 is a leap year: 31 days of January, 29 of February and 2 of March make the 62 up to 3
// March.
test.each([
  { from: '2024-01-01', to: '2024-01-02', valid: true },
  { from: '2024-01-01', to: '2024-03-03', valid: true },
  { from: '2024-01-01', to: '2024-03-04', valid: false },
  { from: '2024-01-01', to: '2024-01-01', valid: false },
  { from: '2024-01-02', to: '2024-01-01', valid: false },
])('a range holds 1 to 62 days: $from to $to', ({ valid, ...range }) => {
  expect(messages(calendarRangeSchema.safeParse(range))).toEqual(
    valid ? [] : ['Choose a calendar range of at most 62 days.'],
  )
})

test('a range of texts that are no dates is refused, not counted', () => {
  expect(calendarRangeSchema.safeParse({ from: '2024-02-30', to: 'soon' }).success).toBe(false)
})

describe('event timing', () => {
  const late = 'Calendar end must follow start'
  const invalid = 'Invalid calendar timing'
  const day = { allDay: true, start: '2024-05-01' }
  // Offsets are compared as instants: 10:30+02:00 is 08:30Z, after the start, while 09:30+02:00 is
  // 07:30Z, before it. An unreadable time ends the check early, so the unknown zone adds no second
  // message.
  test.each<{ name: string; fields: Partial<CalendarEvent>; expected: string[] }>([
    { name: 'one day', fields: { ...day, end: '2024-05-02' }, expected: [] },
    { name: 'no day', fields: { ...day, end: '2024-05-01' }, expected: [late] },
    {
      name: 'a day with a time',
      fields: { ...day, end: '2024-05-02T00:00Z' },
      expected: [invalid],
    },
    { name: 'a time without clock', fields: { start: '2024-05-01' }, expected: [invalid] },
    { name: 'an offset', fields: { end: '2024-05-01T10:30:00+02:00' }, expected: [] },
    { name: 'an end before start', fields: { end: '2024-05-01T09:30:00+02:00' }, expected: [late] },
    { name: 'an offset as zone', fields: { timezone: '+05:30' }, expected: [] },
    { name: 'an unknown zone', fields: { timezone: 'Mars/Base' }, expected: [invalid] },
    {
      name: 'both faults',
      fields: { end: '2024-05-01T07:00:00Z', timezone: 'Mars/Base' },
      expected: [late, invalid],
    },
    {
      name: 'an unreadable time with an unknown zone',
      fields: { end: 'later', timezone: 'Mars/Base' },
      expected: [invalid],
    },
  ])('$name', ({ fields, expected }) => {
    expect(messages(calendarEventSchema.safeParse(makeEvent(fields)))).toEqual(expected)
  })
})

describe('an event overlaps the days it touches', () => {
  // Berlin is at UTC+2 here, so this runs from 23:30 to 00:30 the next day.
  const lateEvening = makeEvent({ start: '2024-05-01T21:30:00Z', end: '2024-05-01T22:30:00Z' })
  // Ends exactly at Berlin's midnight; as ends are exclusive, 2 May stays untouched.
  const untilMidnight = makeEvent({ start: '2024-05-01T21:30:00Z', end: '2024-05-01T22:00:00Z' })
  const wholeDay = makeEvent({ allDay: true, start: '2024-05-01', end: '2024-05-02' })
  test.each([
    { name: 'across midnight in Berlin', event: lateEvening, days: ['2024-05-01', '2024-05-02'] },
    { name: 'until midnight in Berlin', event: untilMidnight, days: ['2024-05-01'] },
    { name: 'all day', event: wholeDay, days: ['2024-05-01'] },
  ])('$name', ({ event, days }) => {
    // Four dates form three one-day ranges; the last one serves only as an end.
    const month = ['2024-04-30', '2024-05-01', '2024-05-02', '2024-05-03']
    const touched = month
      .slice(0, -1)
      .filter((from, index) =>
        overlapsRange({ from, to: month[index + 1]! }, 'Europe/Berlin')(event),
      )
    expect(touched).toEqual(days)
  })
})

test('an instant has its own date in each zone', () => {
  expect(localDateOfInstant('2024-05-01T23:30:00Z', 'Europe/Berlin')).toBe('2024-05-02')
  expect(localDateOfInstant('2024-05-01T23:30:00Z', 'America/New_York')).toBe('2024-05-01')
})

// 1 May 2024 is a Wednesday, so the grid goes back three days; 1 September is a Sunday and starts
// its own grid.
test.each([
  { date: '2024-05-15', from: '2024-04-28', to: '2024-06-09' },
  { date: '2024-09-30', from: '2024-09-01', to: '2024-10-13' },
])('the month of $date is shown from $from', ({ date, ...range }) => {
  expect(monthGridRange(date)).toEqual(range)
})

test('the local date lies in its week', () => {
  const week = {
    weekStart: '2024-04-29',
    weekEnd: '2024-05-05',
    nextDateBoundaryAt: '2024-05-05T22:00:00Z',
  }
  const faults = (localDate: string) =>
    messages(dashboardDateContextSchema.safeParse({ localDate, ...week }))
  // `weekEnd` itself still belongs to the week; the day after is refused.
  expect(faults('2024-05-05')).toEqual([])
  expect(faults('2024-05-06')).toEqual(['The local date must be inside the current week.'])
})
