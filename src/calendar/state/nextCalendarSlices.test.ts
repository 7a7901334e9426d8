import { expect, test } from 'vitest'
import type { CalendarSliceRead } from '../sources/CalendarSliceRead.ts'
import { freshCalendarSlice, nextCalendarSlices } from './nextCalendarSlices.ts'

const slice = freshCalendarSlice({ from: '2030-05-01', to: '2030-05-06' })
const entry = (start: string | null) => ({ calendarId: 'primary', providerEventId: '1', start })

const oddEntries = (...starts: (string | null)[]) => ({
  unreadable: starts.map(entry),
  unresolved: starts.length,
})

test.each<{ name: string; read: Partial<CalendarSliceRead>; next: string[] }>([
  {
    name: 'the next page',
    read: { hasMore: true, continuation: { cursor: 'page 2', offset: 0, calendarId: null } },
    next: ['2030-05-01 2030-05-06 page 2'],
  },
  {
    name: 'the days of odd entries again, by the user’s clock',
    read: oddEntries('2030-05-03T22:30:00Z', '2030-05-02', '2030-05-02T08:00:00Z'),
    next: ['2030-05-02 2030-05-03 again', '2030-05-04 2030-05-05 again'],
  },
  {
    name: 'everything again when too many days are odd',
    read: oddEntries('2030-05-01', '2030-05-02', '2030-05-03', '2030-05-04', '2030-05-05'),
    next: ['2030-05-01 2030-05-06 again'],
  },
  {
    name: 'halves when nobody knows the day of an odd entry',
    read: oddEntries('2030-05-02', null),
    next: ['2030-05-01 2030-05-03 again', '2030-05-03 2030-05-06 again'],
  },
  {
    name: 'halves after a run that broke off',
    read: { confirmed: false },
    next: ['2030-05-01 2030-05-03', '2030-05-03 2030-05-06'],
  },
])('after an unfinished read comes $name', ({ read, next }) => {
  const slices = nextCalendarSlices(
    slice,
    {
      events: [],
      cancelled: [],
      recognized: true,
      unresolved: 0,
      unreadable: [],
      hasMore: false,
      continuation: null,
      complete: false,
      confirmed: true,
      skipped: [],
      ...read,
    },
    'Europe/Berlin',
  )
  const texts = slices.map(({ range, cursor, isRepeated }) =>
    [range.from, range.to, cursor ?? '', isRepeated ? 'again' : ''].filter(Boolean).join(' '),
  )
  expect(texts).toEqual(next)
})
