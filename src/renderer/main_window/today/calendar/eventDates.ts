import type { CalendarEvent } from '../../../../shared/records/calendar.ts'
import { formatTime } from '../../shell/helpers/formatTime.ts'

const day = 86_400_000

export const localDateOf = (time: string | number, timeZone: string) =>
  formatTime(new Date(time).toISOString(), 'isoDate', timeZone)

/** A journey, or a conference, which says little about where the user has to be. */
export const isMultiDayTimedEvent = ({ allDay, start, end }: CalendarEvent) =>
  !allDay && Date.parse(end) - Date.parse(start) >= day

/** The first and the last local date of an event. */
export function eventDaySpan({ allDay, start, end }: CalendarEvent, timeZone: string) {
  return {
    // The end of an all-day event is the day after the last one.
    first: allDay ? start : localDateOf(start, timeZone),
    last: allDay
      ? localDateOf(Date.parse(end) - day / 2, 'UTC')
      : localDateOf(Date.parse(end) - 1, timeZone),
  }
}
