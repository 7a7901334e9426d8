import { expect, test } from 'vitest'
import { freshCalendarSlice } from '../state/nextCalendarSlices.ts'
import { type CalendarRead, coversSlice } from './coversSlice.ts'

const slice = freshCalendarSlice({ from: '2030-05-01', to: '2030-05-08' })
const given = { account: { address: 'anna@harbor.example' }, timezone: 'America/New_York' }
const week = { startTime: '2030-05-01T04:00:00Z', endTime: '2030-05-08T04:00:00Z' }
const read = (input: object, output: unknown = { events: [] }) =>
  ({ input, output }) as CalendarRead

test.each([
  { name: 'the whole week', reads: [read(week)], isWhole: true },
  {
    name: 'days, and the user’s own calendar',
    reads: [
      read({ startTime: '2030-05-01', endTime: '2030-05-04', calendarId: 'Anna@harbor.example' }),
      read({ startTime: '2030-05-04', endTime: '2030-05-07T23:59:59' }),
    ],
    isWhole: true,
  },
  {
    name: 'all pages of Outlook',
    reads: [
      read({ afterDateTime: week.startTime, beforeDateTime: week.endTime }, { nextOffset: 25 }),
      read({ afterDateTime: week.startTime, beforeDateTime: week.endTime, offset: 25 }),
    ],
    isWhole: true,
  },
  { name: 'five days', reads: [read({ ...week, endTime: '2030-05-06T04:00:00Z' })] },
  {
    name: 'a gap',
    reads: [
      read({ ...week, endTime: '2030-05-03T04:00:00Z' }),
      read({ ...week, startTime: '2030-05-04T04:00:00Z' }),
    ],
  },
  { name: 'only what it looked for', reads: [read({ ...week, fullText: 'board' })] },
  { name: 'a calendar of others', reads: [read({ ...week, calendarId: 'team@harbor.example' })] },
  {
    name: 'the first page of two',
    reads: [
      read({ ...week, endTime: '2030-05-05T04:00:00Z' }, '{"events":[],"nextPageToken":"2"}'),
      read({ ...week, startTime: '2030-05-05T04:00:00Z' }),
    ],
  },
  { name: 'times that nobody understands', reads: [read({ startTime: 'today', endTime: 'soon' })] },
])('a model that has read $name', ({ reads, isWhole = false }) => {
  expect(coversSlice(reads, slice, given)).toBe(isWhole)
})

test('a position stands for the dates that were asked for with it', () => {
  const resumed = { ...slice, cursor: 'page 2' }
  expect(coversSlice([read({ pageToken: 'page 2' })], resumed, given)).toBe(true)
})
