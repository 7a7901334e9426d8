/*
 * Turns an event into the short texts of the panel: status, time, zone, date, title, people and
 * account. Days are worked out in the calendar's time zone, and a few flags on length and progress
 * then decide which texts appear. Date and status complement each other: a later single day is
 * named in the status, so the date is left null.
 */
import type { CalendarEvent, CalendarSnapshot } from '../../../../shared/records/calendar.ts'
import { formatTime } from '../../shell/helpers/formatTime.ts'
import { eventDaySpan, isMultiDayTimedEvent, localDateOf } from '../calendar/eventDates.ts'
import { attendeeName } from '../session/attendeeName.ts'

const mostNamed = 3

/** What the panel says of the next meeting. */
export function describeMeeting(event: CalendarEvent, calendar: CalendarSnapshot, now: number) {
  const { timezone, range, accounts } = calendar
  const { title, allDay, start, end, accountId } = event
  const today = localDateOf(now, timezone)
  const { first, last } = eventDaySpan(event, timezone)
  const isLong = isMultiDayTimedEvent(event)
  // An all-day event of a single day has the same first and last day and is shown without a span.
  const spansDays = isLong || (allDay && first !== last)
  // Whole days compare as date texts with the last day included; timed events compare as instants.
  const hasBegun = allDay ? first <= today && last >= today : isBetween(start, now, end)
  // When the range starts on another day, nothing is called ongoing, even if it has begun.
  const isNow = hasBegun && range.from === today
  const isInProgress = isNow && !allDay && !isLong

  const dayLabel = (date: string) => formatTime(date, 'weekdayDate')
  // The zone is what remains of this text without the clock: 'GMT+1' from '9:00 AM GMT+1'.
  const zoned = formatTime(start, 'zonedTime', timezone)
  const clock = formatTime(start, 'clockTime', timezone)
  const account = accounts.find((account) => account.accountId === accountId)
  const people = othersThan(
    accounts.map(({ address }) => address),
    event.attendees,
  )
  return {
    startDate: first,
    status: status(),
    time: allDay ? 'All day' : isLong ? 'Multi-day' : clock,
    zone: allDay || isLong ? null : zoned.replace(clock, '').trim(),
    date:
      spansDays || first === today || isInProgress
        ? spansDays
          ? `${dayLabel(first)} – ${dayLabel(last)}`
          : dayLabel(first)
        : null,
    title: title || 'Untitled meeting',
    attendees:
      people
        .slice(0, mostNamed)
        .map((person) => attendeeName(event, person))
        .join(', ') + (people.length > mostNamed ? ` +${people.length - mostNamed} more` : ''),
    account: account?.address ?? account?.label ?? '',
  }

  function status() {
    // Must come before the check for today, or a span that began today would read 'Today'.
    if (spansDays && isNow) return 'Ongoing'
    if (isInProgress) return 'In progress'
    return first === today ? 'Today' : dayLabel(first)
  }
}

/** The user needs no reminder of being there, unless nobody else is. */
function othersThan(own: (string | null)[], attendees: string[]) {
  // Addresses are compared in lower case; an account without one matches nobody.
  const addresses = own.map((address) => address?.toLowerCase())
  const others = attendees.filter((person) => !addresses.includes(person.toLowerCase()))
  return others.length > 0 ? others : attendees
}

/**
 * The start counts and the end does not, so a meeting until 10:00 is over at 10:00.
 */
const isBetween = (start: string, now: number, end: string) =>
  Date.parse(start) <= now && now < Date.parse(end)
