import { Temporal } from 'temporal-polyfill'
import type { CalendarRange } from '../../shared/records/calendar.ts'

/** The first moment of a range's first day, and of the day after its last one. */
export function instantsOf({ from, to }: CalendarRange, timezone: string) {
  return [from, to].map((date) =>
    Temporal.PlainDate.from(date).toZonedDateTime(timezone).toInstant().toString(),
  ) as [string, string]
}
