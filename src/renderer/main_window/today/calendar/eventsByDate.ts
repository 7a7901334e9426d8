/*
 * Sorts a snapshot's events once and then deals them out to the dates of a range; an event that
 * spans several dates is listed on each.
 */
import type { CalendarRange, CalendarSnapshot } from '../../../../shared/records/calendar.ts'
import type { TodaySessionState } from '../session/TodaySession.tsx'
import type { CalendarDay } from './CalendarDays.ts'
import { datesOfRange } from './calendarDates.ts'
import { eventDaySpan } from './eventDates.ts'

/** Each date of a range with what happens on it, in the calendars that are shown. */
export function eventsByDate(
  { events, accounts, timezone }: CalendarSnapshot,
  range: CalendarRange,
  filter: TodaySessionState['calendarFilter'],
): CalendarDay[] {
  // An event whose account isn't in the snapshot is left out, even when the filter is "all".
  const isShown = new Set(
    accounts
      .filter(({ role }) => filter === 'all' || role === filter)
      .map(({ accountId }) => accountId),
  )
  const spans = events
    .filter(({ accountId }) => isShown.has(accountId))
    .toSorted(
      (a, b) => Number(b.allDay) - Number(a.allDay) || Date.parse(a.start) - Date.parse(b.start),
    )
    .map((event) => ({ event, ...eventDaySpan(event, timezone) }))
  // ISO dates compare correctly as text, and filtering keeps the order: all-day events first, then
  // by start.
  return datesOfRange(range).map((date) => ({
    date,
    events: spans
      .filter(({ first, last }) => first <= date && last >= date)
      .map(({ event }) => event),
  }))
}
