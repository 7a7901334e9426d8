/*
 * Checks how given times become one value with a zone, and how whatever a calendar tool answers
 * becomes events, cancellations and a place to go on from. The first two tables call
 * `normalizeCalendarTime` alone; the rest goes through `parseCalendarToolOutput`, which covers the
 * reading of single entries too. One table varies the entry inside a fixed list, the next varies
 * the form of the whole answer around a plain entry. Expected objects are partial: a case names
 * the fields it is about and leaves the others unchecked.
 */
import { expect, test } from 'vitest'
import { normalizeCalendarTime } from './normalizeCalendarTime.ts'
import { parseCalendarToolOutput } from './parseCalendarToolOutput.ts'

/**
 * Fallback for times that name no zone. In May it is four hours behind UTC, so 09:00 becomes
 * 13:00Z.
 */
const zone = 'America/New_York'
const google = {
  accountId: 'account-1',
  identityKey: 'identity-1',
  connectorId: 'google-calendar' as const,
  address: 'anna@harbor.example',
}
/**
 * Differs in the connector alone, which switches off the rules for Google's answers, such as
 * reading bare midnights as whole days.
 */
const outlook = { ...google, connectorId: 'microsoft-calendar' as const }
const times = { start: '2030-05-01T09:00:00Z', end: '2030-05-01T10:00:00Z' }

// Each row holds the given time, the expected value and the expected zone. An offset in the text
// decides the instant even when another zone is named: 09:00+0100 is 08:00Z, though `-05:00` is
// kept as the zone. The missing 02:30 moves on to 03:30 summer time, 07:30Z, and the doubled 01:30
// is taken as the first one, 05:30Z.
test.each([
  ['2030-05-01', '2030-05-01', zone],
  [{ date: null, dateTime: '2030-05-01T09:00' }, '2030-05-01T13:00:00Z', zone],
  [
    { dateTime: '2030-05-01T09:00:00.0000000', timeZone: 'Romance Standard Time' },
    '2030-05-01T07:00:00Z',
    'Europe/Paris',
  ],
  [
    { dateTime: '2030-05-01T09:00:00+0100', timeZone: 'GMT-05:00' },
    '2030-05-01T08:00:00Z',
    '-05:00',
  ],
  // The night in which clocks change: an hour that doesn't exist, and one that comes twice.
  ['2030-03-10T02:30:00', '2030-03-10T07:30:00Z', zone],
  ['2030-11-03T01:30:00', '2030-11-03T05:30:00Z', zone],
  ['2030-05-01T09:00:00.250Z', '2030-05-01T09:00:00.25Z', zone],
])('the time %j', (given, value, timezone) => {
  expect(normalizeCalendarTime(given, zone)).toMatchObject({ value, timezone })
})

// An impossible day is refused, not moved into March, and an unknown zone such as `Mars` makes the
// time unreadable although a fallback zone is at hand.
test.each(['2030-02-30', 'soon', '', null, { dateTime: '2030-05-01T09:00', timeZone: 'Mars' }])(
  '%j is no time',
  (given) => expect(normalizeCalendarTime(given, zone)).toBeUndefined(),
)

// Midnight in western Europe's summer is 22:00Z the evening before, so 2030-04-30T22:00Z has to
// give 2030-05-01. The long title shows that white space is collapsed before the cut: 800
// characters shrink to 600, then to 500.
test.each([
  {
    name: 'whole days as midnights without a zone',
    account: google,
    entry: { start: '2030-05-01T00:00:00', end: '2030-05-03T00:00' },
    stored: { allDay: true, start: '2030-05-01', end: '2030-05-03' },
  },
  {
    name: 'whole days as midnights of UTC, west of it',
    account: outlook,
    entry: {
      isAllDay: true,
      start: { dateTime: '2030-05-01T00:00:00Z', timeZone: 'Eastern Standard Time' },
      end: { dateTime: '2030-05-02T00:00:00Z', timeZone: 'Eastern Standard Time' },
    },
    stored: { allDay: true, start: '2030-05-01', end: '2030-05-02' },
  },
  {
    name: 'whole days as local midnights in UTC',
    account: outlook,
    entry: {
      isAllDay: true,
      start: { dateTime: '2030-04-30T22:00:00Z', timeZone: 'W. Europe Standard Time' },
      end: { dateTime: '2030-05-01T22:00:00Z', timeZone: 'W. Europe Standard Time' },
    },
    stored: { start: '2030-05-01', end: '2030-05-02' },
  },
  {
    name: 'an entry without length',
    account: google,
    entry: { start: times.start, end: times.start },
    stored: { end: '2030-05-01T09:01:00Z' },
  },
  {
    name: 'a day without length',
    account: google,
    entry: { start: { date: '2030-05-01' }, end: { date: '2030-05-01' } },
    stored: { end: '2030-05-02' },
  },
  {
    name: 'whoever has invited the user, as a guest',
    account: outlook,
    entry: {
      ...times,
      organizer: { emailAddress: { address: 'Ben@Ortiz.example', name: 'Ben Ortiz' } },
      attendees: [{ emailAddress: { address: 'anna@harbor.example' } }, 'Cleo'],
    },
    stored: {
      attendees: ['Ben@Ortiz.example', 'anna@harbor.example', 'Cleo'],
      attendeeNames: { 'Ben@Ortiz.example': 'Ben Ortiz' },
    },
  },
  {
    name: 'the user’s own meeting without guests',
    account: google,
    entry: { ...times, organizer: { email: 'Anna@harbor.example' } },
    stored: { attendees: [] },
  },
  {
    name: 'rooms, which are booked like guests',
    account: google,
    entry: {
      ...times,
      attendees: [
        { email: 'ben@ortiz.example' },
        { email: 'c_1@resource.calendar.google.com', displayName: 'Oak (8)', resource: true },
        { type: 'resource', emailAddress: { address: 'room.elm@harbor.example', name: 'Elm' } },
      ],
    },
    stored: { attendees: ['ben@ortiz.example'] },
  },
  {
    name: 'a calendar of its own, which invites nobody',
    account: google,
    entry: { ...times, organizer: { email: 'abc@group.calendar.google.com' } },
    stored: { attendees: [] },
  },
  {
    name: 'links that must not be opened',
    account: google,
    entry: {
      ...times,
      hangoutLink: 'http://meet.example',
      htmlLink: 'https://me:x@harbor.example',
    },
    stored: { joinUrl: null, openUrl: null },
  },
  {
    name: 'texts that are too long',
    account: google,
    entry: { ...times, summary: 'a  b'.repeat(200), description: 'x'.repeat(60_001) },
    stored: { title: 'a b'.repeat(200).slice(0, 500), descriptionTruncated: true },
  },
])('an event with $name', async ({ account, entry, stored }) => {
  // The id is needed, since an entry without one doesn't become an event.
  const { events, unresolved } = await parseCalendarToolOutput(
    [{ items: [{ id: '1', ...entry }] }],
    account,
    zone,
  )
  // An array matches only with the same length, so this also proves that exactly one event came
  // out.
  expect(events).toMatchObject([stored])
  expect(unresolved).toBe(0)
})

const event = { id: 'a', ...times }
/**
 * Exactly the four keys by which an empty Google calendar is known; with a fifth it would no
 * longer pass for one.
 */
const empty = {
  accessRole: 'owner',
  summary: 'Anna',
  timeZone: zone,
  updated: '2030-05-01T09:00:00Z',
}

// In the stranger's case it is the second, empty answer that makes the result recognized. In the
// last case the 80,010 numbers come before `items` and use up the budget of values, so the event
// is cut off and counted, but not listed as unreadable.
test.each([
  {
    name: 'a fenced text',
    outputs: [`\`\`\`json\n${JSON.stringify([event])}\n\`\`\``],
    ids: ['a'],
  },
  {
    name: 'lines',
    outputs: [`${JSON.stringify(event)}\r\nDone\n${JSON.stringify({ ...event, id: 'b' })}`],
    ids: ['a', 'b'],
  },
  {
    name: 'a packing of parts',
    outputs: [[{ type: 'text', text: JSON.stringify({ events: [event] }) }]],
    ids: ['a'],
  },
  { name: 'an empty list', outputs: ['[]'], ids: [] },
  {
    name: 'an empty calendar of Google',
    outputs: [{ content: [{ type: 'text', text: JSON.stringify(empty) }] }],
    ids: [],
  },
  {
    name: 'a page with more to come',
    outputs: [{ value: [event], nextOffset: 25 }],
    ids: ['a'],
    more: { hasMore: true, continuation: { cursor: null, offset: 25, calendarId: null } },
  },
  {
    name: 'a listing whose details come later',
    outputs: [
      { value: [{ id: 'a', start: times.start }, { id: 'c' }] },
      { uri: 'calendar:///events/a?owner=x', ...times },
    ],
    ids: ['a'],
    more: { unresolved: 1, unreadable: [{ providerEventId: 'c', start: null }] },
  },
  {
    name: 'a cancellation after what could not be read',
    outputs: [
      {
        items: [
          { id: 'a', start: times.start },
          { id: 'a', status: 'cancelled' },
        ],
      },
    ],
    ids: [],
    more: { unresolved: 0, cancelled: [{ providerEventId: 'a', start: null }] },
  },
  {
    name: 'meetings that the user, or only another guest, has declined',
    outputs: [
      [
        { ...event, attendees: [{ email: 'Anna@harbor.example', responseStatus: 'declined' }] },
        { ...event, id: 'b', responseStatus: { response: 'declined' } },
        { ...event, id: 'c', attendees: [{ email: 'b@x.example', responseStatus: 'declined' }] },
      ],
    ],
    ids: ['c'],
  },
  {
    name: 'the words of a stranger who writes like the connector',
    outputs: [{ ...times, body: { content: JSON.stringify([event]) } }, []],
    ids: [],
  },
  {
    name: 'a list that is too large',
    outputs: [{ meta: Array.from({ length: 80_010 }, () => 1), items: [event] }],
    ids: [],
    more: { unresolved: expect.any(Number), unreadable: [] },
  },
])('an answer with $name', async ({ outputs, ids, more }) => {
  const parse = await parseCalendarToolOutput(outputs, google, zone)
  expect(parse.events.map(({ providerEventId }) => providerEventId)).toEqual(ids)
  // `more` comes last, so that a case can replace the usual `hasMore: false`.
  expect(parse).toMatchObject({ recognized: true, hasMore: false, ...more })
})

test('words are no calendar, however long they are', async () => {
  // The gap lies inside the text, where a pattern looking for white space at the end would start
  // again at each space.
  const spaces = `No${' '.repeat(200_000)}events.`
  const { recognized } = await parseCalendarToolOutput([spaces, { error: 'x' }], google, zone)
  // An empty calendar gives no events either; this flag tells the two apart.
  expect(recognized).toBe(false)
})
