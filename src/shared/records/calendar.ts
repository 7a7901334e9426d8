import { Temporal } from 'temporal-polyfill'
import * as z from 'zod'
import { CalendarEventLimits } from './briefing.ts'
import { collectionProofSchema } from './collectionProof.ts'
import { accountRoleSchema } from './externalAccounts.ts'
import { runProfileSchema } from './runProfiles.ts'
import {
  calendarDateSchema,
  countSchema,
  hexDigestSchema,
  offsetDateTimeSchema,
  recordIdSchema,
  utcDateTimeSchema,
} from './scalars.ts'
import { isValidTimeZone } from './timezones.ts'

// Dates alone are read as midnights of UTC. With the date library here, the window's bridge would
// carry it for this one rule.
const dayMs = 86_400_000

/** Whole local days: `to` is the day after the last one. */
export const calendarRangeSchema = z
  .strictObject({ from: calendarDateSchema, to: calendarDateSchema })
  .refine(
    ({ from, to }) => {
      const days = (Date.parse(to) - Date.parse(from)) / dayMs
      return days >= 1 && days <= 62
    },
    {
      error: 'Choose a calendar range of at most 62 days.',
      // Only valid dates can be counted.
      when: ({ issues }) => issues.length === 0,
    },
  )
export type CalendarRange = z.infer<typeof calendarRangeSchema>

export const calendarConnectorIdSchema = z.enum(['google-calendar', 'microsoft-calendar'])
export type CalendarConnectorId = z.infer<typeof calendarConnectorIdSchema>

const calendarAccountSchema = z.object({
  /** The external account. */
  accountId: recordIdSchema,
  /** Changes with the account's identity, so that nothing of another person's calendar is kept. */
  identityKey: recordIdSchema,
  identityRevisionHash: hexDigestSchema.nullable().optional(),
  connectorId: calendarConnectorIdSchema,
  label: z.string().max(160),
  /** Null while the identity is not verified. */
  address: z.string().max(320).nullable(),
  role: accountRoleSchema,
})
export type CalendarAccount = z.infer<typeof calendarAccountSchema>

const calendarIdSchema = z.string().max(1000)
const providerEventIdSchema = z.string().max(1000)
const eventTimeSchema = z.string().max(100)
const eventUrlSchema = z.url().max(2000).nullable()

const calendarEventFieldsSchema = z.object({
  /** Identifies the event within the workspace. */
  eventKey: recordIdSchema,
  accountId: recordIdSchema,
  calendarId: calendarIdSchema.min(1),
  providerEventId: providerEventIdSchema.min(1),
  /** Of the account whose scan found the event. */
  sourceIdentityKey: recordIdSchema.optional(),
  /** Of the whole description and the join link. */
  contextFingerprint: hexDigestSchema.optional(),
  title: z.string().max(CalendarEventLimits.title),
  description: z.string().max(CalendarEventLimits.description).optional(),
  descriptionTruncated: z.boolean().optional(),
  allDay: z.boolean(),
  /** A date for an all-day event, else an instant. */
  start: eventTimeSchema,
  /** Exclusive, in the form of `start`. */
  end: eventTimeSchema,
  timezone: z.string().max(100),
  location: z.string().max(CalendarEventLimits.location).nullable(),
  attendees: z
    .array(z.string().max(CalendarEventLimits.attendee))
    .max(CalendarEventLimits.attendees),
  /** How those are called who are listed by their address. */
  attendeeNames: z.record(z.string(), z.string().max(CalendarEventLimits.attendee)).optional(),
  /** The online meeting. */
  joinUrl: eventUrlSchema,
  /** The event's page at the provider. */
  openUrl: eventUrlSchema,
  recurring: z.boolean(),
})

export const calendarEventSchema = calendarEventFieldsSchema.superRefine(
  ({ start, end, allDay, timezone }, context) => {
    const fail = (message: string) => context.addIssue({ code: 'custom', message })
    const length = eventMoment(end, allDay) - eventMoment(start, allDay)
    if (Number.isNaN(length)) return fail('Invalid calendar timing')
    if (length <= 0) fail('Calendar end must follow start')
    if (!isTimeZone(timezone)) fail('Invalid calendar timing')
  },
)
export type CalendarEvent = z.infer<typeof calendarEventSchema>

const cursorSchema = z.string().max(16_000).nullable()

/** A part of a scan that is still to be read. */
const calendarScanSliceSchema = z.object({
  range: calendarRangeSchema,
  cursor: cursorSchema,
  /** The next result, for sources that page by index. */
  offset: countSchema,
  /** Null for all calendars of the account. */
  calendarId: calendarIdSchema.nullable(),
  /** An earlier read found entries there that it could not make out. */
  isRepeated: z.literal(true).optional(),
})
export type CalendarScanSlice = z.infer<typeof calendarScanSliceSchema>

/** An event without its details. */
export const calendarEventReferenceSchema = z.object({
  /** Empty when the provider names none. */
  providerEventId: providerEventIdSchema,
  calendarId: calendarIdSchema,
  /** Null when it is unknown; every occurrence is then meant. */
  start: eventTimeSchema.nullable(),
})
export type CalendarEventReference = z.infer<typeof calendarEventReferenceSchema>

/** Entries that nobody could make out, although the others could be read. */
const unreadableSchema = z.array(calendarEventReferenceSchema).max(20_000).optional()

/** What an interrupted scan of one account has read so far. */
export const calendarScanProgressSchema = z.object({
  /** Progress of another identity is never resumed. */
  sourceIdentityKey: recordIdSchema,
  events: z.array(calendarEventSchema).max(20_000),
  cancelled: z.array(calendarEventReferenceSchema).max(20_000),
  unreadable: unreadableSchema,
  cursor: cursorSchema,
  offset: countSchema,
  complete: z.boolean(),
  pendingSlices: z.array(calendarScanSliceSchema).max(124).optional(),
})
export type CalendarScanProgress = z.infer<typeof calendarScanProgressSchema>

/** A range of an account that a refresh read. */
const calendarCoverageSchema = z.object({
  range: calendarRangeSchema,
  /** The workspace time zone in which the range was read. */
  timezone: z.string().optional(),
  refreshedAt: utcDateTimeSchema,
  complete: z.boolean(),
  collection: collectionProofSchema
    .extend({
      /** The AI profile that did the reading, and why it was not the requested one. */
      effectiveProfile: runProfileSchema.nullable().optional(),
      fallbackReason: z.string().max(500).nullable().optional(),
    })
    .optional(),
})
export type CalendarCoverage = z.infer<typeof calendarCoverageSchema>

export const calendarAccountStateSchema = z.object({
  accountId: recordIdSchema.optional(),
  connectorId: calendarConnectorIdSchema.optional(),
  identityKey: recordIdSchema,
  events: z.array(calendarEventSchema).max(20_000),
  coverage: z.array(calendarCoverageSchema).max(100),
  lastAttemptAt: utcDateTimeSchema.nullable(),
  /** The account's current problem, in words for the user. */
  issue: z.string().max(500).nullable(),
  /** Of the last complete scan: the next one need not try them twice again. */
  unreadable: unreadableSchema,
  scanCheckpoint: z
    .object({
      scope: hexDigestSchema,
      updatedAt: utcDateTimeSchema,
      progress: calendarScanProgressSchema,
    })
    .optional(),
})
export type CalendarAccountState = z.infer<typeof calendarAccountStateSchema>

/** The calendar state of a workspace; an account stands under its `identityKey`. */
export const calendarStateFileSchema = z.object({
  version: z.literal(1),
  accounts: z.record(z.string(), calendarAccountStateSchema),
})
export type CalendarStateFile = z.infer<typeof calendarStateFileSchema>

export const defaultCalendarState = (): CalendarStateFile => ({ version: 1, accounts: {} })

/**
 * What the window shows of an event. Its times and links were checked when it was read: for thousands
 * of them, that would hold up the user each time that they are shown.
 */
const shownEventSchema = calendarEventFieldsSchema
  .omit({
    sourceIdentityKey: true,
    contextFingerprint: true,
    description: true,
    descriptionTruncated: true,
  })
  .extend({ joinUrl: z.string().nullable(), openUrl: z.string().nullable() })

/** The calendar of one range, as the window sees it. */
export const shownCalendarSchema = z.object({
  range: calendarRangeSchema,
  timezone: z.string(),
  today: calendarDateSchema,
  events: z.array(shownEventSchema),
  accounts: z.array(
    calendarAccountSchema.extend({
      freshness: z.enum(['current', 'stale', 'missing']),
      refreshedAt: utcDateTimeSchema.nullable(),
      issue: z.string().nullable(),
    }),
  ),
})

/** The same for other services, with all that is known of the events. */
export interface CalendarSnapshot extends Omit<z.infer<typeof shownCalendarSchema>, 'events'> {
  events: CalendarEvent[]
}

export function localDateOfInstant(instant: string, timeZone: string) {
  return Temporal.Instant.from(instant).toZonedDateTimeISO(timeZone).toPlainDate().toString()
}

/** Answers which events touch a range, for many of them: its midnights are looked up once. */
export function overlapsRange(range: CalendarRange, timeZone: string) {
  const from = localMidnight(range.from, timeZone)
  const to = localMidnight(range.to, timeZone)
  return ({ allDay, start, end }: Pick<CalendarEvent, 'allDay' | 'start' | 'end'>) =>
    allDay ? start < range.to && end > range.from : Date.parse(end) > from && Date.parse(start) < to
}

/** The six weeks, from Sunday on, that show the month of a date. */
export function monthGridRange(date: string): CalendarRange {
  const first = Temporal.PlainDate.from(date).with({ day: 1 })
  const from = first.subtract({ days: first.dayOfWeek % 7 })
  return { from: from.toString(), to: from.add({ days: 42 }).toString() }
}

/** Not a number unless the text has the form that the event needs. */
function eventMoment(text: string, allDay: boolean) {
  const form = allDay ? calendarDateSchema : offsetDateTimeSchema
  return form.safeParse(text).success ? Date.parse(text) : Number.NaN
}

/** Events also come with an offset as their zone, which the platform's date formatter refuses. */
function isTimeZone(name: string) {
  return isValidTimeZone(name) || /^[+-](?:[01]\d|2[0-3])(?::?[0-5]\d)?$/.test(name)
}

function localMidnight(date: string, timeZone: string) {
  return Temporal.PlainDate.from(date).toZonedDateTime(timeZone).epochMilliseconds
}
