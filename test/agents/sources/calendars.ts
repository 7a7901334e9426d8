import { createHash } from 'node:crypto'
import zoneTable from 'cldr-core/supplemental/windowsZones.json' with { type: 'json' }
import { Temporal } from 'temporal-polyfill'
import type { World } from '../World.ts'
import { addressOf, nameOf } from './mailbox.ts'
import { recipient } from './outlookMail.ts'
import { settleTime } from './times.ts'

/** One calendar, as `calendar.json` lists them. */
export interface Calendar {
  service: 'google' | 'outlook'
  address: string
  name?: string
  /** Somebody else's, who lets the user write into it. */
  isShared?: true
  /** Without it the zone of this computer. */
  timezone?: string
  events: CalendarEntry[]
}

export interface CalendarEntry {
  title: string
  /** "today 10:00"; without a time the whole day. */
  start: string
  /** 30 without it; 0 for an entry without length. */
  minutes?: number
  /** Of an entry for whole days. */
  days?: number
  /** "Ben Ortiz <ben@ortiz-architects.example>"; without it the owner. */
  organizer?: string
  attendees?: string[]
  response?: 'accepted' | 'declined' | 'tentative' | 'needsAction'
  location?: string
  description?: string
  /** Where the meeting takes place online. */
  link?: string
  isPrivate?: boolean
  /** Also without a start, as some answers tell it. */
  cancelled?: true | 'without start'
  kind?: 'outOfOffice' | 'focusTime' | 'workingLocation' | 'birthday'
  repeats?: {
    every: 'day' | 'week' | 'month'
    times: number
    /** By the day on which they would be. */
    moved?: Record<string, string>
    cancelled?: string[]
  }
  /** Takes the place of what the provider would say, for entries that nobody expects. */
  odd?: Record<string, unknown>
  id?: string
}

/** One event that really takes place, or would have. */
interface Occurrence {
  id: string
  seriesId: string | null
  entry: CalendarEntry
  start: Temporal.ZonedDateTime
  end: Temporal.ZonedDateTime
  isWholeDay: boolean
  isCancelled: boolean
}

/** The first calendar of this service: a connector of Claude knows one account. */
export function calendarOf(world: World, service: Calendar['service'], address?: string) {
  const isMeant = (each: Calendar) =>
    each.service === service && (!address || each.address === address)
  const stored = world.read('calendar')
  const needsIds = stored.some(({ events }) => events.some(({ id }) => !id))
  const calendars = needsIds
    ? world.change('calendar', (all) => {
        for (const calendar of all) calendar.events = completeEvents(calendar)
        return all
      })
    : stored
  const found = calendars.find(isMeant)
  if (!found) throw new Error(`The world has no calendar for ${address ?? service}.`)
  return found
}

/** The events with their ids and true dates. */
export const completeEvents = ({ events }: Calendar) => events.map(complete)

function complete(entry: CalendarEntry): CalendarEntry {
  if (entry.id) return entry
  const start = settleTime(entry.start)
  const { repeats } = entry
  const digest = createHash('sha256').update(`${start} ${entry.title}`).digest('hex')
  return {
    ...entry,
    start,
    id: digest.slice(0, 26),
    ...(repeats && {
      repeats: {
        ...repeats,
        moved: Object.fromEntries(
          Object.entries(repeats.moved ?? {}).map((pair) => pair.map((time) => settleTime(time))),
        ),
        cancelled: repeats.cancelled?.map((day) => settleTime(day)),
      },
    }),
  }
}

/** What a search without dates covers. */
export function searchRange(from?: string, to?: string): [Date, Date] {
  const year = 365 * 86_400_000
  return [
    from ? new Date(from) : new Date(Date.now() - year),
    to ? new Date(to) : new Date(Date.now() + year),
  ]
}

/** All that overlaps with a time, in its order. */
export function occurrencesBetween(calendar: Calendar, from: Date, to: Date) {
  return calendar.events
    .flatMap((entry) => occurrencesOf(entry, zoneOf(calendar)))
    .filter(({ start, end }) => {
      const begins = start.epochMilliseconds
      return begins < to.getTime() && Math.max(end.epochMilliseconds, begins + 1) > from.getTime()
    })
    .sort((a, b) => Temporal.ZonedDateTime.compare(a.start, b.start))
}

export function zoneOf({ timezone }: Calendar) {
  return timezone ?? Temporal.Now.timeZoneId()
}

function occurrencesOf(entry: CalendarEntry, zone: string): Occurrence[] {
  const { repeats, id = '', days = 1, minutes = 30 } = entry
  const isWholeDay = /^\d{4}-\d\d-\d\d$/.test(entry.start)
  const placed = (time: string) =>
    isWholeDay
      ? Temporal.PlainDate.from(time).toZonedDateTime(zone)
      : Temporal.Instant.from(time).toZonedDateTimeISO(zone)
  const length = isWholeDay ? { days } : { minutes }
  const first = placed(entry.start)
  return Array.from({ length: repeats?.times ?? 1 }, (_, index) => {
    const planned = repeats ? first.add({ [`${repeats.every}s`]: index }) : first
    const day = planned.toPlainDate().toString()
    const moved = repeats?.moved?.[day]
    const start = moved ? placed(moved) : planned
    return {
      id: repeats ? `${id}_${day.replaceAll('-', '')}` : id,
      seriesId: repeats ? id : null,
      entry,
      start,
      end: start.add(length),
      isWholeDay,
      isCancelled: entry.cancelled !== undefined || (repeats?.cancelled ?? []).includes(day),
    }
  })
}

/** Google's own record of an event. Claude's connector tells whole days as midnights. */
export function googleEvent(event: Occurrence, calendar: Calendar, agent: 'claude' | 'codex') {
  const { entry, id, seriesId, isCancelled } = event
  const status = isCancelled ? 'cancelled' : 'confirmed'
  const series = seriesId && { recurringEventId: seriesId }
  if (isCancelled && (seriesId || entry.cancelled === 'without start'))
    return { id, status, ...series }
  const time = (at: Temporal.ZonedDateTime) => {
    const date = at.toPlainDate().toString()
    if (event.isWholeDay) return agent === 'claude' ? `${date}T00:00:00` : { date }
    return { dateTime: at.toString({ timeZoneName: 'never' }), timeZone: at.timeZoneId }
  }
  const organizer = entry.organizer ?? calendar.address
  return {
    id,
    status,
    ...series,
    summary: entry.title,
    ...(entry.description && { description: entry.description }),
    ...(entry.location && { location: entry.location }),
    start: time(event.start),
    end: time(event.end),
    organizer: { email: addressOf(organizer), displayName: nameOf(organizer) },
    attendees: (entry.attendees ?? []).map((person) => {
      const isSelf = addressOf(person) === calendar.address
      const responseStatus = isSelf ? (entry.response ?? 'accepted') : 'accepted'
      return { email: addressOf(person), displayName: nameOf(person), responseStatus }
    }),
    ...(entry.isPrivate && { visibility: 'private' }),
    ...(entry.link && { hangoutLink: entry.link }),
    eventType: entry.kind ?? 'default',
    htmlLink: `https://www.google.com/calendar/event?eid=${id}`,
    ...entry.odd,
  }
}

/** Outlook's own record of an event, with the zone's name in Windows. */
export function outlookEvent(event: Occurrence, calendar: Calendar) {
  const { entry, id, seriesId, isWholeDay, isCancelled } = event
  if (entry.cancelled === 'without start') return { id, isCancelled }
  const zone = windowsZones[zoneOf(calendar)]
  const time = (at: Temporal.ZonedDateTime) => {
    const wall = (zone ? at : at.withTimeZone('UTC')).toPlainDateTime()
    return { dateTime: wall.toString({ fractionalSecondDigits: 7 }), timeZone: zone ?? 'UTC' }
  }
  return {
    id,
    subject: entry.title,
    ...(entry.description && { body: { contentType: 'text', content: entry.description } }),
    start: time(event.start),
    end: time(event.end),
    isAllDay: isWholeDay,
    isCancelled,
    type: seriesId ? 'occurrence' : 'singleInstance',
    ...(seriesId && { seriesMasterId: seriesId }),
    location: { displayName: entry.location ?? '' },
    organizer: recipient(entry.organizer ?? calendar.address),
    attendees: (entry.attendees ?? []).map((person) => ({
      type: 'required',
      ...recipient(person),
    })),
    responseStatus: { response: entry.response ?? 'accepted' },
    sensitivity: entry.isPrivate ? 'private' : 'normal',
    ...(entry.link && { onlineMeeting: { joinUrl: entry.link } }),
    webLink: `https://outlook.office365.com/owa/?itemid=${id}`,
    ...entry.odd,
  }
}

/** As Microsoft names them, from the table that Tavrin has as well. */
const windowsZones: Record<string, string> = Object.fromEntries(
  zoneTable.supplemental.windowsZones.mapTimezones.flatMap(({ mapZone: { _type, _other } }) =>
    _type.split(' ').map((zone) => [zone, _other]),
  ),
)
