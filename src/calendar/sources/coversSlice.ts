import { Temporal } from 'temporal-polyfill'
import { unwrapConnectorAnswer } from '../../runtime/connectors/unwrapConnectorAnswer.ts'
import { asMap } from '../../shared/asMap.ts'
import type { CalendarAccount, CalendarScanSlice } from '../../shared/records/calendar.ts'
import { firstText } from '../events/firstText.ts'
import { normalizeCalendarTime } from '../events/normalizeCalendarTime.ts'
import { instantsOf } from './instantsOf.ts'

type Input = Record<string, unknown>

/** What a tool has given, and what it was asked. */
export interface CalendarRead {
  input: Input
  output: unknown
}

interface Given {
  account: Pick<CalendarAccount, 'address'>
  timezone: string
}

/** Models end a range at 23:59. */
const toleranceMs = 60_000

/**
 * Whether a model has really read all days of a slice. What it says of them isn't enough: the
 * meetings that it has left out would be taken for cancelled.
 */
export function coversSlice(reads: CalendarRead[], slice: CalendarScanSlice, given: Given) {
  const { range, cursor, offset } = slice
  const [from = 0, to = 0] = instantsOf(range, given.timezone).map((time) => Date.parse(time))
  const isResumed = cursor !== null || offset > 0
  const asked = reads
    .filter((read) => !isNarrowed(read.input, slice, given) && !isCutShort(read, reads))
    .map(({ input }) => {
      const begin = timeOf([input.startTime, input.afterDateTime], input, given)
      const end = timeOf([input.endTime, input.beforeDateTime], input, given)
      // The position of an earlier page also stands for the dates that were asked for there.
      const isWhole = isResumed && begin === undefined && end === undefined && input.pageToken
      return isWhole ? { begin: from, end: to } : { begin: begin ?? to, end: end ?? from }
    })
    .sort((a, b) => a.begin - b.begin)
  let covered = from
  for (const { begin, end } of asked) {
    if (begin <= covered + toleranceMs) covered = Math.max(covered, end)
  }
  return covered + toleranceMs >= to
}

/** It asked for some of the events only, or for somebody else's. */
function isNarrowed(input: Input, slice: CalendarScanSlice, { account }: Given) {
  const { fullText, query, attendee, organizer, eventType, calendarId } = input
  const others = [fullText, attendee, organizer, input.calendarName, input.calendarOwnerEmail]
  const own = ['primary', account.address?.toLowerCase(), slice.calendarId?.toLowerCase()]
  return (
    others.some((words) => firstText(words)) ||
    (firstText(query) ?? '*') !== '*' ||
    (Array.isArray(eventType) && eventType.length > 0 && !eventType.includes('DEFAULT')) ||
    !own.includes((firstText(calendarId) ?? 'primary').toLowerCase())
  )
}

/** There was a next page, and nobody has asked for it. */
function isCutShort({ output }: CalendarRead, reads: CalendarRead[]) {
  const { nextPageToken, nextOffset } = asMap(unwrapConnectorAnswer(output)) ?? {}
  if (!nextPageToken && !nextOffset) return false
  return !reads.some(({ input }) =>
    nextPageToken ? input.pageToken === nextPageToken : Number(input.offset) === nextOffset,
  )
}

function timeOf(given: unknown[], { timeZone }: Input, { timezone }: Given) {
  const time = normalizeCalendarTime(firstText(...given), firstText(timeZone) ?? timezone)
  if (!time) return undefined
  if (!time.allDay) return Date.parse(time.value)
  return Temporal.PlainDate.from(time.value).toZonedDateTime(time.timezone).epochMilliseconds
}
