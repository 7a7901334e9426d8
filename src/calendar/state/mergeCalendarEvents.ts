import {
  type CalendarEvent,
  type CalendarScanProgress,
  type CalendarScanSlice,
  overlapsRange,
} from '../../shared/records/calendar.ts'
import type { CalendarSliceRead } from '../sources/CalendarSliceRead.ts'
import { idOf, referredTo, uniqueReferences } from './eventReferences.ts'

/** What a scan knows after one more read. */
export function mergeCalendarEvents(
  progress: CalendarScanProgress,
  slice: CalendarScanSlice,
  read: CalendarSliceRead,
  timezone: string,
): Pick<CalendarScanProgress, 'events' | 'cancelled' | 'unreadable'> {
  const isWhole = read.complete && !slice.cursor && slice.offset === 0
  const isReplaced = isWhole ? overlapsRange(slice.range, timezone) : () => false
  const kept = progress.events.filter((event) => !isReplaced(event))
  const cancelled = uniqueReferences([...progress.cancelled, ...read.cancelled])
  const isCancelled = referredTo(cancelled)
  return {
    events: uniqueEvents([...kept, ...read.events]).filter((event) => !isCancelled(event)),
    cancelled,
    unreadable: addUnreadable(progress, read.skipped, read.events),
  }
}

/** Each once, the last one of the same at the place of the first. */
export function uniqueEvents(events: CalendarEvent[]) {
  return [...new Map(events.map((event) => [event.eventKey, event])).values()]
}

/** Without those that could be read after all. */
export function addUnreadable(
  { unreadable = [] }: Pick<CalendarScanProgress, 'unreadable'>,
  more: CalendarScanProgress['cancelled'],
  events: CalendarEvent[],
) {
  if (unreadable.length + more.length === 0) return undefined
  const read = new Set(events.map(idOf))
  return uniqueReferences([...unreadable, ...more]).filter((entry) => !read.has(idOf(entry)))
}
