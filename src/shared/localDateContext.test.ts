/*
 * Checks the local date, its week and the next midnight at instants where the time zone decides
 * the result.
 */
import { expect, test } from 'vitest'
import { localDateContext } from './localDateContext.ts'

// In Zurich's summer time, 21:30 UTC is still Sunday and 22:00 is already Monday. In Cairo the
// next day begins at 01:00, since midnight is skipped.
test.each([
  {
    name: 'a Sunday ends its week',
    now: '2030-06-02T21:30:00Z',
    zone: 'Europe/Zurich',
    expected: ['2030-06-02', '2030-05-27', '2030-06-02', '2030-06-02T22:00:00Z'],
  },
  {
    name: 'a Monday begins one',
    now: '2030-06-02T22:00:00Z',
    zone: 'Europe/Zurich',
    expected: ['2030-06-03', '2030-06-03', '2030-06-09', '2030-06-03T22:00:00Z'],
  },
  {
    name: 'a day ends where the clocks jump over midnight',
    now: '2024-04-25T12:00:00Z',
    zone: 'Africa/Cairo',
    expected: ['2024-04-25', '2024-04-22', '2024-04-28', '2024-04-25T22:00:00Z'],
  },
])('$name', ({ now, zone, expected }) => {
  const context = localDateContext(new Date(now), zone)
  const { localDate, weekStart, weekEnd, nextDateBoundaryAt } = context
  expect([localDate, weekStart, weekEnd, nextDateBoundaryAt]).toEqual(expected)
})
