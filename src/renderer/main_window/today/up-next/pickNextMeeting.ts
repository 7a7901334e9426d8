import type { CalendarEvent, CalendarSnapshot } from '../../../../shared/records/calendar.ts'
import { formatTime } from '../../shell/helpers/formatTime.ts'

const day = 86_400_000

export const localDateOf = (time: string | number, timeZone: string) =>
  formatTime(new Date(time).toISOString(), 'isoDate', timeZone)

/** A journey, or a conference, which says little about where the user has to be. */
export const isMultiDayTimedEvent = ({ allDay, start, end }: CalendarEvent) =>
  !allDay && Date.parse(end) - Date.parse(start) >= day

/** The first and the last local date of an event. */
export function eventDaySpan({ allDay, start, end }: CalendarEvent, timeZone: string) {
  return {
    // The end of an all-day event is the day after the last one.
    first: allDay ? start : localDateOf(start, timeZone),
    last: allDay
      ? localDateOf(Date.parse(end) - day / 2, 'UTC')
      : localDateOf(Date.parse(end) - 1, timeZone),
  }
}

/** What comes next: a meeting before whatever takes the whole day. */
export function pickNextMeeting(
  { range, timezone, events, accounts }: CalendarSnapshot,
  now: number,
) {
  const today = localDateOf(now, timezone)
  const known = new Set(accounts.map(({ accountId }) => accountId))
  const isToCome = (event: CalendarEvent) => {
    const { first, last } = eventDaySpan(event, timezone)
    if (!known.has(event.accountId) || first >= range.to || last < range.from) return false
    if (range.from !== today) return true
    return event.allDay ? last >= today : Date.parse(event.end) > now
  }
  const candidates = events.filter(isToCome)
  const isMeeting = (event: CalendarEvent) => !event.allDay && !isMultiDayTimedEvent(event)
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
