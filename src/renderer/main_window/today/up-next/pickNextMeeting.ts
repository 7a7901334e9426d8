/*
 * Picks one event from a calendar snapshot, or null. Events outside the range, of unknown accounts
 * or already over are dropped first. Among the rest, the earliest timed meeting wins; all-day and
 * multi-day events get a turn only when no such meeting is left.
 */
import type { CalendarEvent, CalendarSnapshot } from '../../../../shared/records/calendar.ts'
import { eventDaySpan, isMultiDayTimedEvent, localDateOf } from '../calendar/eventDates.ts'

/** What comes next: a meeting before whatever takes the whole day. */
export function pickNextMeeting(
  { range, timezone, events, accounts }: CalendarSnapshot,
  now: number,
) {
  const today = localDateOf(now, timezone)
  const known = new Set(accounts.map(({ accountId }) => accountId))
  const isToCome = (event: CalendarEvent) => {
    const { first, last } = eventDaySpan(event, timezone)
    // The range includes its first day but not its end: with a 'to' of 2026-03-18, an event that
    // starts on the 18th is out.
    if (!known.has(event.accountId) || first >= range.to || last < range.from) return false
    // The clock matters only if the range starts today; for another day, whatever touches the
    // range is still to come.
    if (range.from !== today) return true
    return event.allDay ? last >= today : Date.parse(event.end) > now
  }
  const candidates = events.filter(isToCome)
  const isMeeting = (event: CalendarEvent) => !event.allDay && !isMultiDayTimedEvent(event)
  // Breaks ties by key, so the choice does not depend on the order in which events arrive.
  const byKey = (a: CalendarEvent, b: CalendarEvent) => (a.eventKey < b.eventKey ? -1 : 1)
  const firstDay = (event: CalendarEvent) => eventDaySpan(event, timezone).first
  return (
    candidates
      .filter(isMeeting)
      .toSorted((a, b) => Date.parse(a.start) - Date.parse(b.start) || byKey(a, b))[0] ??
    candidates.toSorted((a, b) => firstDay(a).localeCompare(firstDay(b)) || byKey(a, b))[0] ??
    null
  )
}
