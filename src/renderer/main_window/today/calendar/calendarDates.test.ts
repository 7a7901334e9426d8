/*
 * Checks which dates each mode shows and where a step forward or back leads, mostly at the edges
 * of months and years.
 */
import { expect, test } from 'vitest'
import { calendarRange, datesOfRange, shiftCalendarDate } from './calendarDates.ts'

// The end is the day after the last one. January 2026 begins on a Thursday, so its view goes back
// to Sunday, 28 December.
test.each([
  ['day', '2026-03-11', '2026-03-11', '2026-03-12'],
  ['week', '2026-03-08', '2026-03-08', '2026-03-15'],
  ['week', '2026-03-14', '2026-03-08', '2026-03-15'],
  ['month', '2026-02-20', '2026-02-01', '2026-03-15'],
  ['month', '2026-01-31', '2025-12-28', '2026-02-08'],
] as const)('the %s of %s begins on %s', (mode, date, from, to) => {
  expect(calendarRange(date, mode)).toEqual({ from, to })
  expect(datesOfRange({ from, to })).toHaveLength({ day: 1, week: 7, month: 42 }[mode])
})

// A day that the new month lacks becomes its last.
test.each([
  ['2026-03-31', 'month', -1, '2026-02-28'],
  ['2028-01-31', 'month', 1, '2028-02-29'],
  ['2026-12-31', 'month', 1, '2027-01-31'],
  ['2026-01-15', 'month', -1, '2025-12-15'],
  ['2026-03-28', 'week', 1, '2026-04-04'],
  ['2026-03-01', 'day', -1, '2026-02-28'],
] as const)('from %s, one %s by %i leads to %s', (date, mode, steps, expected) => {
  expect(shiftCalendarDate(date, mode, steps)).toBe(expected)
})
