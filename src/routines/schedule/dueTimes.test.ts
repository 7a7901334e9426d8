/*
 * Tests the search for due times forwards with nextOccurrenceAt and backwards with
 * latestDueOccurrence, mostly on the same moments, so that the two must agree. Daily, weekday and
 * monthly schedules are checked against fixed dates in New York, among them both clock changes.
 * Hourly ones are checked minute by minute around the changes of two zones, with Intl telling what
 * the clocks show.
 */
import { expect, test } from 'vitest'
import type { RoutineSchedule } from '../../shared/records/routines.ts'
import { latestDueOccurrence, nextOccurrenceAt } from './dueTimes.ts'

const newYork = 'America/New_York'
const six: RoutineSchedule = { frequency: 'daily', localTime: '06:00' }
/**
 * On 10 March the clocks skip this time. It then counts an hour later, at 03:30 local time, which
 * is 07:30 in UTC.
 */
const half: RoutineSchedule = { frequency: 'daily', localTime: '02:30' }
const weekdays: RoutineSchedule = { frequency: 'weekdays', localTime: '08:00' }
/**
 * The week is the day of the month divided by seven and rounded up: 2 June falls into week 1 and
 * 30 June into week 5. April and May of 2030 have no fifth Sunday, so the search goes on to June.
 */
const firstSunday: RoutineSchedule = {
  frequency: 'monthly',
  weekday: 7,
  weekOfMonth: 1,
  localTime: '04:00',
}

// In 2030, the clocks of New York go forward on 10 March and back on 3 November.
test.each([
  { name: 'today', schedule: six, after: '2030-05-01T05:59-04:00', next: '2030-05-01T10:00:00Z' },
  {
    name: 'not twice',
    schedule: six,
    after: '2030-05-01T06:00-04:00',
    next: '2030-05-02T10:00:00Z',
  },
  {
    name: 'Monday',
    schedule: weekdays,
    after: '2030-05-03T09:00-04:00',
    next: '2030-05-06T12:00:00Z',
  },
  {
    name: 'the first Sunday',
    schedule: firstSunday,
    after: '2030-05-05T04:00-04:00',
    next: '2030-06-02T08:00:00Z',
  },
  {
    name: 'a fifth Sunday, which some months lack',
    schedule: { ...firstSunday, weekOfMonth: 5 },
    after: '2030-03-31T04:00-04:00',
    next: '2030-06-30T08:00:00Z',
  },
  {
    name: 'after the hour that clocks skip',
    schedule: half,
    after: '2030-03-10T00:00-05:00',
    next: '2030-03-10T07:30:00Z',
  },
  {
    name: 'in the first of two equal hours',
    schedule: { ...half, localTime: '01:30' },
    after: '2030-11-03T00:00-04:00',
    next: '2030-11-03T05:30:00Z',
  },
] satisfies { name: string; schedule: RoutineSchedule; after: string; next: string }[])(
  'next: $name',
  ({ schedule, after, next }) => {
    expect(nextOccurrenceAt(schedule, newYork, new Date(after))).toBe(next)
    // The start is left out and the end is included: a millisecond before the next due time
    // nothing has come due yet, and at that very moment it has.
    const justBefore = new Date(Date.parse(next) - 1)
    expect(latestDueOccurrence(schedule, newYork, new Date(after), justBefore)).toBeUndefined()
    expect(latestDueOccurrence(schedule, newYork, new Date(after), new Date(next))).toBe(next)
  },
)

test('after a year away, only the latest due time counts', () => {
  const [after, until] = [new Date('2029-05-01T12:00Z'), new Date('2030-05-01T12:00Z')]
  expect(latestDueOccurrence(six, newYork, after, until)).toBe('2030-05-01T10:00:00Z')
})

// The clocks of Lord Howe Island change by half an hour.
test.each([
  { zone: newYork, changes: ['2030-03-10T07:00Z', '2030-11-03T06:00Z'] },
  { zone: 'Australia/Lord_Howe', changes: ['2030-04-06T15:00Z', '2030-10-05T15:30Z'] },
])(
  'hourly, whenever the clocks of $zone show the minute, also when they change',
  ({ zone, changes }) => {
    const clocks = new Intl.DateTimeFormat('en', { timeZone: zone, minute: 'numeric' })
    for (const change of changes) {
      // Covers every minute from four hours before the change to almost four hours after it.
      const nearby = Array.from({ length: 480 }, (_, i) => Date.parse(change) + (i - 240) * 60_000)
      for (const minute of [0, 5, 45]) {
        const schedule: RoutineSchedule = { frequency: 'hourly', minute }
        // Usually these lie 60 minutes apart. Across a change by half an hour it can be 30 or 90:
        // when the clocks go from 02:00 to 02:30, minute 0 comes at 01:00 and then not before
        // 03:00.
        const shown = nearby.filter((ms) => Number(clocks.format(ms)) === minute)
        // Leaving out the first moment shifts the index by one, so shown[i] is the moment just
        // before due.
        const found = shown.slice(1).map((due, i) => {
          const previous = new Date(shown[i]!)
          return [
            nextOccurrenceAt(schedule, zone, previous),
            latestDueOccurrence(schedule, zone, previous, new Date(due + 59_999)),
            latestDueOccurrence(schedule, zone, new Date(0), new Date(due - 1)),
          ].map((text) => Date.parse(text!))
        })
        // Looking ahead from the previous moment finds due, and so does looking back from the last
        // millisecond of its minute. Looking back from a millisecond before due finds the previous
        // one, although the start lies in 1970.
        expect(found).toEqual(shown.slice(1).map((due, i) => [due, due, shown[i]]))
      }
    }
  },
)
