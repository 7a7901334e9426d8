import {
  type BriefingMeeting,
  type BriefingSnapshot,
  sortBriefingMeetings,
} from '../shared/records/briefing.ts'
import {
  type CalendarAccountState,
  type CalendarEvent,
  type CalendarStateFile,
  localDateOfInstant,
  overlapsRange,
} from '../shared/records/calendar.ts'
import { dayRange } from './calendar/calendarCoverage.ts'

/**
 * The briefing with its meetings as the calendar has them now. It is made in the morning: else it would
 * send the user to one that was cancelled since, or to another at its old time. Its revision stays, for
 * the priorities point to the briefs by it.
 */
export function followCalendar(briefing: BriefingSnapshot, { accounts }: CalendarStateFile) {
  const newer = Object.values(accounts).filter((account) => wasReadSince(briefing, account))
  const meetings = briefing.meetings.flatMap((meeting) => {
    const calendars = newer.filter(
      ({ accountId }) => accountId === meeting.calendarSource?.accountId,
    )
    return calendars.length ? (asInCalendar(meeting, briefing, calendars) ?? []) : meeting
  })
  return { ...briefing, meetings: sortBriefingMeetings(meetings) }
}

function wasReadSince(
  { localDate, timezone, generatedAt }: BriefingSnapshot,
  { coverage }: CalendarAccountState,
) {
  return coverage.some(
    ({ complete, range, refreshedAt, timezone: zone }) =>
      complete &&
      zone === timezone &&
      range.from <= localDate &&
      range.to > localDate &&
      Date.parse(refreshedAt) > Date.parse(generatedAt),
  )
}

/** Nothing when it doesn't begin on this day any more. */
function asInCalendar(
  meeting: BriefingMeeting,
  { localDate, timezone, meetings }: BriefingSnapshot,
  calendars: CalendarAccountState[],
): BriefingMeeting | undefined {
  const { providerEventId, title } = meeting
  const events = calendars
    .flatMap(({ events }) => events.filter(overlapsRange(dayRange(localDate), timezone)))
    .filter(({ allDay, start }) => !allDay && localDateOfInstant(start, timezone) === localDate)
  const own = events.filter((event) => event.providerEventId === providerEventId)
  // The calendar may know the same meeting by another id since.
  const same = [...own, ...events.filter((event) => event.title.trim() === title)].find((event) =>
    isAtItsTime(event, meeting),
  )
  // Occurrences of a series may share their id, and the others have briefs of their own.
  const series = meetings.filter((other) => other.providerEventId === providerEventId)
  const now = same ?? own.find((event) => !series.some((other) => isAtItsTime(event, other)))
  return now && { ...meeting, startsAt: now.start, endsAt: now.end }
}

function isAtItsTime({ start }: CalendarEvent, { startsAt }: BriefingMeeting) {
  return Date.parse(start) === Date.parse(startsAt)
}
