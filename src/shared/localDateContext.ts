import { Temporal } from 'temporal-polyfill'
import type { DashboardDateContext } from './records/dashboardDate.ts'

/** The user's date at an instant, its week from Monday on, and the next local midnight. */
export function localDateContext(now: Date, timeZone: string): DashboardDateContext {
  const instant = Temporal.Instant.fromEpochMilliseconds(now.getTime())
  const date = instant.toZonedDateTimeISO(timeZone).toPlainDate()
  const weekStart = date.subtract({ days: date.dayOfWeek - 1 })
  return {
    localDate: date.toString(),
    weekStart: weekStart.toString(),
    weekEnd: weekStart.add({ days: 6 }).toString(),
    // The first moment of the day: in some zones the clocks jump over midnight.
    nextDateBoundaryAt: date.add({ days: 1 }).toZonedDateTime(timeZone).toInstant().toString(),
  }
}
