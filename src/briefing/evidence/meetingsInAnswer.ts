/*
 * Turns a calendar connector's answer of unknown shape into timed meetings with guests, and finds
 * the text in it that best describes a known event. Both ways start from partsOf, which walks
 * lists, maps and JSON within strings. Then readMeeting accepts or refuses each map, while
 * textAboutEvent ranks the parts as text. The walk doesn't descend into a map that has a start, so
 * the contents of an event are not taken for further events.
 */
import { firstText } from '../../calendar/events/firstText.ts'
import { wordsOfOthers } from '../../calendar/events/parseCalendarToolOutput.ts'
import { type Entry, nameOf, readCalendarEvent } from '../../calendar/events/readCalendarEvent.ts'
import { asMap } from '../../shared/asMap.ts'
import { parseJson } from '../../shared/parseJson.ts'
import type { BriefingMeeting } from '../../shared/records/briefing.ts'
import type { CalendarConnectorId } from '../../shared/records/calendar.ts'
import { looksLikeJson } from './findExcerpt.ts'

export interface AnsweredMeeting
  extends Pick<
    BriefingMeeting,
    'providerEventId' | 'startsAt' | 'endsAt' | 'title' | 'location' | 'attendees'
  > {
  /** The entry as the connector has written it. */
  text: string
}

export type KnownEvent = Pick<BriefingMeeting, 'providerEventId' | 'title' | 'startsAt'>

const noMeetings = ['FOCUS_TIME', 'OUT_OF_OFFICE', 'WORKING_LOCATION', 'BIRTHDAY']

/** The meetings with others in what a calendar's connector has answered, in whichever form. */
export function meetingsInAnswer(
  answer: unknown,
  connectorId: CalendarConnectorId,
  timezone: string,
) {
  // Start and id together form the key: occurrences of a series that share an id stay apart, while
  // an entry met twice is kept once, in its later form.
  const meetings = new Map<string, AnsweredMeeting>()
  for (const part of partsOf(answer)) {
    const entry = asMap(part)
    const meeting = entry && readMeeting(entry, connectorId, timezone)
    if (meeting) meetings.set(`${meeting.startsAt} ${meeting.providerEventId}`, meeting)
  }
  return [...meetings.values()]
}

/** The part of an answer that tells most about an event, and little else. */
export function textAboutEvent(answer: unknown, { providerEventId, title, startsAt }: KnownEvent) {
  // The title outweighs the start, so a text scores 6, 4, 2 or 0. A list holding the event scores
  // at least as much as the entry itself; where both score 6, the shorter entry wins.
  const score = (text: string) => (text.includes(title) ? 4 : 0) + (text.includes(startsAt) ? 2 : 0)
  const [best] = [...partsOf(answer)]
    .map((part) => (typeof part === 'string' ? part : (JSON.stringify(part) ?? '')))
    .filter((text) => text.includes(providerEventId))
    .sort((one, other) => score(other) - score(one) || one.length - other.length)
  return best
}

function readMeeting(
  entry: Entry,
  connectorId: CalendarConnectorId,
  zone: string,
): AnsweredMeeting | undefined {
  const { title, subject, summary, status, showAs, eventType, type } = entry
  const account = { accountId: connectorId, identityKey: connectorId, connectorId }
  const { record, isCancelled } = readCalendarEvent(entry, 'primary', { ...account, zone })
  const attendees = guestsOf(entry)
  const isMeeting =
    firstText(title, subject, summary) &&
    !isCancelled &&
    firstText(status, showAs)?.toLowerCase() !== 'cancelled' &&
    !noMeetings.includes(firstText(eventType, type)?.toUpperCase() ?? '') &&
    attendees.length > 0
  if (!record || record.allDay || !isMeeting) return undefined
  return {
    providerEventId: record.providerEventId,
    startsAt: record.start,
    endsAt: record.end,
    title: record.title.trim(),
    location: record.location,
    attendees,
    text: JSON.stringify(entry),
  }
}

/** Everybody but the user. */
function guestsOf({ attendees, organizer, isOrganizer, creator }: Entry) {
  const listed: unknown[] = Array.isArray(attendees) ? attendees : []
  const isUser = (person: unknown) => asMap(person)?.self === true
  // The user may be marked as self among the attendees but stand unmarked as organizer or creator,
  // so the names of the marked entries are removed as well, whatever their case.
  const own = listed.filter(isUser).map((person) => nameOf(person)?.toLowerCase())
  const names = [...listed, isOrganizer === true ? null : organizer, creator]
    .filter((person) => !isUser(person))
    .map((person) => nameOf(person)?.trim())
    .filter((name) => name !== undefined)
  return [...new Set(names)].filter((name) => !own.includes(name.toLowerCase()))
}

/** All maps, lists and texts of an answer, also those that stand as JSON in a text. */
function partsOf(answer: unknown) {
  // A set ends the walk, since a text or object met again is not added twice.
  const parts = new Set([answer])
  // What is added meanwhile is visited as well.
  for (const part of parts) {
    for (const inner of typeof part === 'string' ? jsonIn(part) : valuesOf(part)) parts.add(inner)
  }
  return parts
}

function valuesOf(part: unknown) {
  if (Array.isArray(part)) return part
  const entry = asMap(part) ?? {}
  // Whoever invites the user could write another meeting into the fields of this one.
  if (entry.start ?? entry.startDateTime ?? entry.startsAt) return []
  return Object.entries(entry).flatMap(([name, value]) =>
    wordsOfOthers.includes(name) ? [] : [value],
  )
}

/**
 * Text that fails as a whole is tried line by line: '{"a":1}' and '{"a":2}' on two lines give two
 * parts. A line that can't be parsed gives undefined, which has no values to walk.
 */
function jsonIn(text: string) {
  if (!looksLikeJson(text)) return []
  const whole = parseJson(text.trim())
  if (whole !== undefined) return [whole]
  return text.split('\n').flatMap((line) => (/^\s*[[{]/.test(line) ? [parseJson(line)] : []))
}
