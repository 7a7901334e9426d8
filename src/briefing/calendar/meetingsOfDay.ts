/*
 * Picks from a calendar snapshot the timed events that start on one local date and turns each into
 * a meeting that a briefing can cite. The snapshot's own time zone decides to which date a start
 * belongs. A meeting carries its proof twice, as a longer source text and as a shorter evidence
 * item, and one reference made from a digest ties the two together.
 */
import { httpsUrlOrNull } from '../../calendar/events/httpsUrlOrNull.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type {
  BriefingEvidence,
  BriefingMeeting,
  BriefingSource,
} from '../../shared/records/briefing.ts'
import {
  type CalendarEvent,
  type CalendarSnapshot,
  localDateOfInstant,
} from '../../shared/records/calendar.ts'
import { makeBriefingEvidence } from '../evidence/briefingEvidence.ts'

type Account = CalendarSnapshot['accounts'][number]

/** A meeting as the calendar has it, before anybody knows whether it needs a brief. */
export interface CalendarMeeting
  extends Pick<
    BriefingMeeting,
    'providerEventId' | 'startsAt' | 'endsAt' | 'title' | 'location' | 'attendees' | 'attendeeNames'
  > {
  calendarSource: NonNullable<BriefingMeeting['calendarSource']>
  /** The user's own address in this calendar; null while it isn't known. */
  userAddress: string | null
  /** Proves the meeting. */
  reference: BriefingEvidence
  source: BriefingSource
}

/** What begins on the day; whole-day entries are no meetings. */
export function meetingsOfDay(
  { events, timezone }: CalendarSnapshot,
  accounts: readonly Account[],
  localDate: string,
) {
  // Meetings come out account by account in the order given, not by time, and events of accounts
  // outside the list are dropped.
  return accounts.flatMap(({ accountId, address }) =>
    events
      .filter((event) => event.accountId === accountId && !event.allDay)
      .filter(({ start }) => localDateOfInstant(start, timezone) === localDate)
      .map((event) => toMeeting(event, address)),
  )
}

function toMeeting(event: CalendarEvent, userAddress: string | null): CalendarMeeting {
  const { accountId, calendarId, providerEventId, start, end, location, attendeeNames } = event
  const attendees = event.attendees.map((attendee) => attendee.trim()).filter(Boolean)
  const calendarSource = { accountId, calendarId }
  const title = event.title.trim() || 'Calendar meeting'
  // The start is part of the digest, so occurrences that share a providerEventId stay apart and a
  // moved meeting gets a new reference, while a changed title or location keeps the old one.
  const digest = sha256Hex(JSON.stringify([calendarSource, providerEventId, start]))
  // The proof takes the title as the calendar has it, so the substitute for a blank title is never
  // quoted as the calendar's words.
  const known = { accountId, calendarId, providerEventId, start, end, title: event.title }
  const text = JSON.stringify({ ...known, location, attendees })
  const opaqueReference = `calendar-snapshot:${digest}`
  return {
    calendarSource,
    providerEventId,
    title,
    location,
    attendees,
    userAddress,
    startsAt: start,
    endsAt: end,
    ...(attendeeNames && { attendeeNames }),
    source: { opaqueReference, text: text.slice(0, 48_000) },
    reference: makeBriefingEvidence({
      evidenceId: `calendar-${digest.slice(0, 32)}`,
      kind: 'calendar',
      label: cutText(title, 240),
      timestamp: start,
      excerpt: cutText(text, 2000),
      opaqueReference,
      url: httpsUrlOrNull(event.openUrl),
    }),
  }
}
