/*
 * Turns one object from a calendar's answer into an event record, or tells how far it got.
 * `readCalendarEvent` settles the id and the start first, since the reference made of them is
 * returned even without a record; then it looks for a cancellation, then for the end, and only
 * after that does `describe` gather texts, guests and links. Both times pass through
 * `normalizeCalendarTime` and then `storedTime`, which brings them into one form: dates for whole
 * days, instants otherwise. No state is kept between calls.
 */
import { Temporal } from 'temporal-polyfill'
import { asMap } from '../../shared/asMap.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { CalendarEventLimits } from '../../shared/records/briefing.ts'
import {
  type CalendarAccount,
  type CalendarEvent,
  type CalendarEventReference,
  calendarEventSchema,
  localDateOfInstant,
} from '../../shared/records/calendar.ts'
import { firstText } from './firstText.ts'
import { httpsUrlOrNull } from './httpsUrlOrNull.ts'
import { type CalendarTime, normalizeCalendarTime } from './normalizeCalendarTime.ts'

export type Entry = Record<string, unknown>

interface Context extends Pick<CalendarAccount, 'accountId' | 'identityKey' | 'connectorId'> {
  address?: string | null
  /** For times that name none. */
  zone: string
}

interface FoundEvent {
  reference: CalendarEventReference
  /** Whether the entry says when the event begins. */
  hasStart: boolean
  isCancelled: boolean
  /** Missing when the entry is no event, or lacks something. */
  record?: CalendarEvent
}

/** Reads one entry of a calendar, which may also be anything else in an answer. */
export function readCalendarEvent(entry: Entry, calendarId: string, context: Context): FoundEvent {
  const { providerEventId: given, eventId, id, uri } = entry
  // The empty text marks an entry without an id, which can be neither a cancellation nor a record.
  const providerEventId = firstText(given, eventId, id, idInUri(uri)) ?? ''
  const [startGiven, endGiven] = timesOf(entry, context)
  const start = normalizeCalendarTime(startGiven, context.zone)
  // A start that is a bare date makes the event a whole-day one even if a flag says false.
  const allDay = allDayFlag(entry) === true || start?.allDay === true
  const storedStart = (start && storedTime(start, allDay)) ?? null
  const found = {
    reference: { providerEventId, calendarId, start: storedStart },
    hasStart: Boolean(startGiven),
  }
  // An id is required, as a cancellation without one couldn't be matched to an event.
  const isCancelled =
    providerEventId !== '' &&
    (entry.status === 'cancelled' ||
      entry.isCancelled === true ||
      isTruthy(entry['@removed']) ||
      isDeclined(entry, calendarId, context.address))
  if (isCancelled || !providerEventId || !start || !storedStart) return { ...found, isCancelled }
  const endTime = normalizeCalendarTime(endGiven, context.zone)
  const storedEnd = endTime && storedTime(endTime, allDay)
  // Without an end there is no record, but the reference goes back, so that a later answer can
  // supply the details.
  if (!storedEnd) return { ...found, isCancelled }
  // Compared in the stored form, so a whole-day event whose two times fall on one date counts as
  // having no length. 09:00Z to 09:00Z then ends at 09:01Z, and a single date ends on the next
  // day.
  const end = storedEnd === storedStart ? nextMoment(storedStart, allDay) : storedEnd
  const times = { allDay, start: storedStart, end, timezone: start.timezone }
  const record = describe(entry, { calendarId, providerEventId, ...times }, context)
  return { ...found, isCancelled, ...(record && { record }) }
}

/** Nobody is prepared for a meeting that they have declined. */
function isDeclined({ attendees, responseStatus }: Entry, calendarId: string, own?: string | null) {
  const isOwn = (name?: string) =>
    name !== undefined && [own, calendarId].some((one) => one?.toLowerCase() === name.toLowerCase())
  const guests = Array.isArray(attendees) ? attendees.map(asMap) : []
  // The user's own entry is found by `self`, by address or by the calendar's id, regardless of
  // case. A refusal by another guest therefore doesn't count.
  const self = guests.find((guest) => guest?.self === true || isOwn(nameOf(guest)))
  // Google puts the reply on the guest as a text, Microsoft on the event as an object.
  return self?.responseStatus === 'declined' || asMap(responseStatus)?.response === 'declined'
}

function idInUri(uri: unknown) {
  const pattern = /^calendar:\/\/(?:[^/?#]*\/)?events?\/([^?#]+)/i
  const [, id] = (typeof uri === 'string' && pattern.exec(uri)) || []
  try {
    return id && decodeURIComponent(id)
  } catch {
    // A broken escape such as `%zz` makes decoding throw; the entry then just gets no id from its
    // URI.
    return undefined
  }
}

function timesOf(entry: Entry, { connectorId }: Context): [unknown, unknown] {
  const start = entry.start ?? entry.startDateTime ?? entry.startsAt
  const end = entry.end ?? entry.endDateTime ?? entry.endsAt
  // Claude's connector writes Google's whole days as midnights without a zone.
  const isWholeDays =
    connectorId === 'google-calendar' &&
    allDayFlag(entry) === undefined &&
    !firstText(entry.timeZone, entry.timezone) &&
    [start, end].every((time) => typeof time === 'string' && bareMidnight.test(time))
  // Ten characters leave the date: 2030-05-01T00:00:00 becomes 2030-05-01. Both ends must be such
  // midnights, so a meeting from 00:00 to 01:00 keeps its times.
  return isWholeDays ? [String(start).slice(0, 10), String(end).slice(0, 10)] : [start, end]
}

const bareMidnight = /^\d{4}-\d\d-\d\dT00:00(?::00(?:\.0+)?)?$/

/**
 * Undefined means that no flag was given, which `timesOf` must tell apart from an explicit false.
 */
function allDayFlag({ isAllDay, is_all_day, allDay, all_day }: Entry) {
  return [isAllDay, is_all_day, allDay, all_day].find((flag) => typeof flag === 'boolean')
}

/** A date for whole days, else an instant; nothing when the zone is none. */
function storedTime({ value, allDay, midnightOf, timezone }: CalendarTime, asDate: boolean) {
  if (asDate === allDay) return value
  // As it was written: midnight of UTC is still the evening before in America.
  if (asDate && midnightOf) return midnightOf
  try {
    // 2030-04-30T22:00Z is midnight of 2030-05-01 in Berlin, so the date has to be taken in the
    // event's zone.
    if (asDate) return localDateOfInstant(value, timezone)
    // Reached for a bare date in an event that isn't whole-day, such as its end: 2030-05-02 in New
    // York becomes 2030-05-02T04:00:00Z.
    return Temporal.PlainDate.from(value).toZonedDateTime(timezone).toInstant().toString()
  } catch {
    return undefined
  }
}

/** An entry without length is shown like a short one. */
function nextMoment(start: string, allDay: boolean) {
  return allDay
    ? Temporal.PlainDate.from(start).add({ days: 1 }).toString()
    : Temporal.Instant.from(start).add({ minutes: 1 }).toString()
}

type Known = Pick<
  CalendarEvent,
  'calendarId' | 'providerEventId' | 'start' | 'end' | 'allDay' | 'timezone'
>

function describe(entry: Entry, known: Known, context: Context): CalendarEvent | undefined {
  const { title, subject, summary } = entry
  const body = asMap(entry.body)
  const location = asMap(entry.location)
  const description = firstText(entry.description, body?.content, entry.body)
  const { joinUrl } = asMap(entry.onlineMeeting) ?? {}
  // Made from the full description, before it is cut, so a change beyond the limit shows too.
  // Title, times and guests don't affect it.
  const fingerprinted = {
    description: description ?? null,
    join: firstText(joinUrl, entry.hangoutLink) ?? null,
  }
  const { calendarId, providerEventId, start } = known
  const { accountId, identityKey } = context
  const place = firstText(location?.displayName, location?.name, entry.location)
  const attendees = attendeesOf(entry, calendarId, context.address)
  const attendeeNames = calledNames(entry, attendees)
  // The key includes the start, so an event that moves gets a new one. It is built on
  // `identityKey`, not on `accountId`.
  const event: CalendarEvent = {
    eventKey: sha256Hex(JSON.stringify([identityKey, calendarId, providerEventId, start])),
    accountId,
    contextFingerprint: sha256Hex(JSON.stringify(fingerprinted)),
    title: (firstText(title, subject, summary) ?? 'Untitled event')
      .replace(/\s+/g, ' ')
      .slice(0, CalendarEventLimits.title),
    ...(description && {
      description: description.slice(0, CalendarEventLimits.description),
      descriptionTruncated: description.length > CalendarEventLimits.description,
    }),
    ...known,
    location: place?.slice(0, CalendarEventLimits.location) ?? null,
    attendees,
    ...(attendeeNames.length > 0 && { attendeeNames: Object.fromEntries(attendeeNames) }),
    joinUrl: linkOf(
      entry.hangoutLink ?? joinUrl ?? entry.onlineMeetingUrl ?? videoLink(entry.conferenceData),
    ),
    openUrl: linkOf(entry.htmlLink ?? entry.webLink ?? entry.web_link ?? entry.url),
    recurring: isRecurring(entry),
  }
  // `safeParse` doesn't throw: an event that the schema refuses gives undefined here, and the
  // entry goes back without a record.
  return calendarEventSchema.safeParse(event).data
}

/** A link that is too long for the record is no reason to lose the meeting. */
function linkOf(value: unknown) {
  const url = httpsUrlOrNull(value)
  return url && url.length <= 2000 ? url : null
}

function videoLink(conference: unknown) {
  const { entryPoints } = asMap(conference) ?? {}
  if (!Array.isArray(entryPoints)) return undefined
  return entryPoints.map(asMap).find((point) => point?.entryPointType === 'video')?.uri
}

function isRecurring(entry: Entry) {
  const { recurringEventId, seriesMasterId, series_master_id, recurrence, type } = entry
  return (
    [recurringEventId, seriesMasterId, series_master_id, recurrence].some(isTruthy) ||
    type === 'occurrence' ||
    type === 'exception'
  )
}

const isTruthy = (value: unknown) => Boolean(value)

/** The guests, and whoever has invited the user: providers don't count them as a guest. */
function attendeesOf(
  { attendees, organizer, isOrganizer }: Entry,
  calendarId: string,
  own?: string | null,
) {
  const people = (Array.isArray(attendees) ? attendees : [])
    .filter((guest) => !isRoom(guest))
    .flatMap((person) => nameOf(person) ?? [])
  const host = nameOf(organizer)
  // Without the user's own address the host can't be told apart from the user, and so isn't added.
  const isOther =
    host !== undefined &&
    own &&
    isOrganizer !== true &&
    asMap(organizer)?.self !== true &&
    ![own, calendarId, ...people].some((name) => name.toLowerCase() === host.toLowerCase()) &&
    // Calendars that belong to no person invite under an address of their own.
    !host.endsWith('.calendar.google.com')
  // The host comes first, so that the limit cuts off later guests instead.
  return (isOther ? [host, ...people] : people).slice(0, CalendarEventLimits.attendees)
}

/** Rooms and devices are booked by an invitation, too. */
function isRoom(guest: unknown) {
  const { resource, type } = asMap(guest) ?? {}
  return resource === true || type === 'resource'
}

function calledNames({ attendees, organizer }: Entry, listed: readonly string[]) {
  const people = [organizer, ...(Array.isArray(attendees) ? attendees : [])]
  return people.flatMap((person) => {
    const { displayName, name, emailAddress } = asMap(person) ?? {}
    const called = firstText(displayName, name, asMap(emailAddress)?.name)
    const address = nameOf(person)
    // Names are kept just for listed guests, so rooms get none, and a guest known by name alone
    // isn't named twice.
    const isNews = address && called && called !== address && listed.includes(address)
    return isNews ? [[address, called.slice(0, CalendarEventLimits.attendee)] as const] : []
  })
}

/** By what a calendar knows somebody: the address, if there is one. */
export function nameOf(person: unknown) {
  const { email, emailAddress, displayName, name } = asMap(person) ?? {}
  // A guest given as plain text is the last choice. `calledNames` looks these results up in the
  // guest list, so both sides must be cut to the same length.
  return firstText(email, asMap(emailAddress)?.address, displayName, name, person)?.slice(
    0,
    CalendarEventLimits.attendee,
  )
}
