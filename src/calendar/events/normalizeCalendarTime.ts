import { Temporal } from 'temporal-polyfill'
import { asMap } from '../../shared/asMap.ts'
import { calendarDateSchema } from '../../shared/records/scalars.ts'
import { firstText } from './firstText.ts'
import { windowsTimeZones } from './windowsTimeZones.ts'

export interface CalendarTime {
  /** A date, or an instant of UTC. */
  value: string
  timezone: string
  allDay: boolean
  /** The date as it was written, when it was written as a midnight. */
  midnightOf?: string
}

const withOffset = /(?:Z|[+-]\d\d:?\d\d)$/i
const midnight = /^(\d{4}-\d\d-\d\d)T00:00(?::00(?:\.0+)?)?(?:Z|[+-]\d\d:?\d\d)?$/i

/** Reads a date or time as a calendar's provider writes it; nothing when that is impossible. */
export function normalizeCalendarTime(
  value: unknown,
  defaultZone: string,
): CalendarTime | undefined {
  const { date, dateTime, datetime, date_time, value: inner, ...given } = asMap(value) ?? {}
  const text = firstText(date, dateTime, datetime, date_time, inner, value)
  const timezone = resolveZone(firstText(given.timeZone, given.timezone) ?? defaultZone)
  if (!text) return undefined
  if (calendarDateSchema.safeParse(text).success) return { value: text, timezone, allDay: true }
  const instant = parseInstant(text, timezone)
  if (!instant) return undefined
  const midnightOf = midnight.exec(text)?.[1]
  return { value: instant, timezone, allDay: false, ...(midnightOf && { midnightOf }) }
}

function resolveZone(name: string) {
  return windowsTimeZones.get(name) ?? name.replace(/^(?:GMT|UTC)([+-]\d\d:\d\d)$/, '$1')
}

function parseInstant(text: string, timeZone: string) {
  try {
    const instant = withOffset.test(text)
      ? Temporal.Instant.from(text)
      : Temporal.PlainDateTime.from(text).toZonedDateTime(timeZone).toInstant()
    return instant.toString()
  } catch {
    return undefined
  }
}
