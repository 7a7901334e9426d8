import { Temporal } from 'temporal-polyfill'
import {
  type CalendarRange,
  type CalendarScanSlice,
  localDateOfInstant,
} from '../../shared/records/calendar.ts'
import { isCalendarDate } from '../../shared/routines/calendarTargets.ts'
import type { CalendarSliceRead } from '../sources/CalendarSliceRead.ts'

/** A model that reads single days again for longer than that costs more than one second look at all. */
const mostSingleDays = 4

export function freshCalendarSlice(range: CalendarRange): CalendarScanSlice {
  return { range, cursor: null, offset: 0, calendarId: null }
}

/** What is left to read of a slice that a run could not finish. */
export function nextCalendarSlices(
  slice: CalendarScanSlice,
  read: CalendarSliceRead,
  timezone: string,
): CalendarScanSlice[] {
  const next = nextPage(slice, read)
  if (next) return [next]
  const days = unreadDays(slice, read, timezone)
  if (days.length > mostSingleDays)
    return [{ ...freshCalendarSlice(slice.range), isRepeated: true }]
  if (days.length > 0) return days.map((day) => repeatDay(day))
  return splitSlice(slice, read.unresolved > 0)
}

/** Whether the provider has told where to go on, and that place is a new one. */
export function nextPage(
  slice: CalendarScanSlice,
  { hasMore, unresolved, continuation }: CalendarSliceRead,
): CalendarScanSlice | undefined {
  if (!hasMore || unresolved > 0 || !continuation) return undefined
  const { cursor, offset, calendarId } = continuation
  const isNew = cursor !== slice.cursor || offset !== slice.offset
  return isNew
    ? { ...slice, cursor, offset, calendarId: calendarId ?? slice.calendarId }
    : undefined
}

/** The days of the entries that could not be read, when all of them lie in the slice. */
function unreadDays({ range }: CalendarScanSlice, read: CalendarSliceRead, timezone: string) {
  const { confirmed, hasMore, unresolved, unreadable } = read
  const starts = unreadable.flatMap(
    ({ providerEventId, start }) => (providerEventId && start) || [],
  )
  if (!confirmed || hasMore || starts.length !== unresolved) return []
  const dates = starts.map((start) =>
    isCalendarDate(start) ? start : localDateOfInstant(start, timezone),
  )
  const isInside = dates.every((date) => date >= range.from && date < range.to)
  return isInside ? [...new Set(dates)].sort() : []
}

function repeatDay(date: string): CalendarScanSlice {
  return {
    ...freshCalendarSlice({
      from: date,
      to: Temporal.PlainDate.from(date).add({ days: 1 }).toString(),
    }),
    isRepeated: true,
  }
}

function splitSlice({ range }: CalendarScanSlice, isRepeated: boolean): CalendarScanSlice[] {
  const from = Temporal.PlainDate.from(range.from)
  const half = Math.floor(from.until(range.to).days / 2)
  const middle = from.add({ days: half }).toString()
  const parts =
    half === 0
      ? [range]
      : [
          { from: range.from, to: middle },
          { from: middle, to: range.to },
        ]
  return parts.map((part) => ({
    ...freshCalendarSlice(part),
    ...(isRepeated && { isRepeated: true as const }),
  }))
}
