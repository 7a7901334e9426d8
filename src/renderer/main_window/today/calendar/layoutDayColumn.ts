import type { CalendarEvent } from '../../../../shared/records/calendar.ts'
import { formatTime } from '../../shell/helpers/formatTime.ts'
import { eventDaySpan, localDateOf } from './eventDates.ts'

export const minutesOfDay = 1440
const leastMinutes = 20

/** An event in the column of a day. */
export interface DayColumnItem {
  event: CalendarEvent
  /** Minutes from the start of the day. */
  top: number
  bottom: number
  /** Its place among those that overlap. */
  column: number
  columns: number
}

/** Places the timed events of a date beside each other where they overlap. */
export function layoutDayColumn(
  events: readonly CalendarEvent[],
  date: string,
  timeZone: string,
): DayColumnItem[] {
  const items = events
    .filter((event) => !event.allDay && isOnDate(event, date, timeZone))
    .map((event) => {
      const top = minuteOnDate(event.start, date, timeZone)
      // A short one must still be readable, and large enough to be pressed.
      const end = Math.max(top + leastMinutes, minuteOnDate(event.end, date, timeZone))
      return { event, top, bottom: Math.min(end, minutesOfDay), column: 0, columns: 1 }
    })
    .sort(
      (a, b) =>
        a.top - b.top || b.bottom - a.bottom || a.event.eventKey.localeCompare(b.event.eventKey),
    )

  /** Those that overlap, each with at least one other of them. */
  let group: DayColumnItem[] = []
  let groupEnd = -1
  /** Where the last event of each column ends. */
  let ends: number[] = []
  const closeGroup = () => {
    for (const item of group) item.columns = ends.length
    group = []
    ends = []
  }
  for (const item of items) {
    if (item.top >= groupEnd) closeGroup()
    const free = ends.findIndex((end) => end <= item.top)
    item.column = free < 0 ? ends.length : free
    ends[item.column] = item.bottom
    groupEnd = Math.max(groupEnd, item.bottom)
    group.push(item)
  }
  closeGroup()
  return items
}

/** The minute of the day that a clock shows; what lies before or after the date is at its edge. */
export function minuteOnDate(time: string, date: string, timeZone: string) {
  const localDate = localDateOf(time, timeZone)
  if (localDate !== date) return localDate < date ? 0 : minutesOfDay
  const [hours, minutes] = formatTime(time, 'isoTime', timeZone).split(':')
  const seconds = new Date(time).getUTCSeconds()
  return Number(hours) * 60 + Number(minutes) + seconds / 60
}

function isOnDate(event: CalendarEvent, date: string, timeZone: string) {
  const { first, last } = eventDaySpan(event, timeZone)
  return first <= date && last >= date
}
