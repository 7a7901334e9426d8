/*
 * Turns a moment, a time zone and a chosen period into UTC instants that bound the period, the
 * current week and a row of weekly buckets. Days are counted on the calendar date of the zone and
 * only then turned into instants, so a day with a clock change still begins at its own local
 * start.
 */
import { Temporal } from 'temporal-polyfill'
import type { ValuePeriod } from '../shared/records/valueMetrics.ts'

interface WeeklyBucket {
  /** Monday and Sunday. */
  weekStart: string
  weekEnd: string
  from: string
  through: string
}

/** Moments of UTC; each `through` is no longer part of it. */
export interface ValuePeriodRange {
  /** Null: from the beginning. */
  selectedFrom: string | null
  selectedThrough: string
  thisWeekFrom: string
  thisWeekThrough: string
  /** The last twelve weeks, the current one last. */
  weeklyBuckets: WeeklyBucket[]
}

const weeks = 12

export function valuePeriodRange(
  now: Date,
  timeZone: string,
  period: ValuePeriod,
): ValuePeriodRange {
  const today = Temporal.Instant.fromEpochMilliseconds(now.getTime())
    .toZonedDateTimeISO(timeZone)
    .toPlainDate()
  // dayOfWeek runs from 1 for Monday to 7 for Sunday: a Wednesday goes back two days, a Monday
  // none.
  const monday = today.subtract({ days: today.dayOfWeek - 1 })
  const startOf = (date: Temporal.PlainDate) =>
    new Date(date.toZonedDateTime(timeZone).epochMilliseconds).toISOString()
  const firstDays = {
    'this-week': monday,
    'last-30-days': today.subtract({ days: 29 }),
    'this-year': today.with({ month: 1, day: 1 }),
    'all-time': null,
  }
  const first = firstDays[period]
  return {
    selectedFrom: first && startOf(first),
    selectedThrough: new Date(now.getTime() + 1).toISOString(),
    thisWeekFrom: startOf(monday),
    thisWeekThrough: startOf(monday.add({ days: 7 })),
    weeklyBuckets: Array.from({ length: weeks }, (_, index) => {
      // Index 0 goes back 77 days and index 11 none, which puts the oldest week first.
      const start = monday.subtract({ days: 7 * (weeks - 1 - index) })
      return {
        weekStart: start.toString(),
        weekEnd: start.add({ days: 6 }).toString(),
        from: startOf(start),
        through: startOf(start.add({ days: 7 })),
      }
    }),
  }
}
