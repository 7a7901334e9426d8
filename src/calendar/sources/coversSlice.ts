import { Temporal } from 'temporal-polyfill'
import type { CalendarScanSlice } from '../../shared/records/calendar.ts'
import { firstText } from '../events/firstText.ts'
import { normalizeCalendarTime } from '../events/normalizeCalendarTime.ts'
import { instantsOf } from './instantsOf.ts'

type Input = Record<string, unknown>

/** Models end a range at 23:59. */
const toleranceMs = 60_000

/**
 * Whether a model's calls really asked for all days of a slice. What it says of them isn't enough:
 * the meetings of days that it has left out would be taken for cancelled.
 */
export function coversSlice(
  calls: Input[],
  { range, cursor, offset }: CalendarScanSlice,
  timezone: string,
) {
  const [from, to] = instantsOf(range, timezone).map((instant) => Date.parse(instant)) as [
    number,
    number,
  ]
  const isResumed = cursor !== null || offset > 0
  const asked = calls
    .filter((call) => !isNarrowed(call))
    .map((call) => {
      const begin = timeOf([call.startTime, call.afterDateTime], call, timezone)
      const end = timeOf([call.endTime, call.beforeDateTime], call, timezone)
      // The position of an earlier page also stands for the dates that were asked for there.
      const isWhole = isResumed && begin === undefined && end === undefined && call.pageToken
      return isWhole ? { begin: from, end: to } : { begin: begin ?? to, end: end ?? from }
    })
    .sort((a, b) => a.begin - b.begin)
  let covered = from
  for (const { begin, end } of asked) {
    if (begin <= covered + toleranceMs) covered = Math.max(covered, end)
  }
  return covered + toleranceMs >= to
}

/** It asked for some of the events only. */
function isNarrowed({ fullText, query, attendee, organizer, eventType }: Input) {
  return (
    [fullText, attendee, organizer].some((words) => firstText(words)) ||
    (firstText(query) ?? '*') !== '*' ||
    (Array.isArray(eventType) && eventType.length > 0 && !eventType.includes('DEFAULT'))
  )
}

function timeOf(given: unknown[], { timeZone }: Input, timezone: string) {
  const time = normalizeCalendarTime(firstText(...given), firstText(timeZone) ?? timezone)
  if (!time) return undefined
  if (!time.allDay) return Date.parse(time.value)
  return Temporal.PlainDate.from(time.value).toZonedDateTime(time.timezone).epochMilliseconds
}
