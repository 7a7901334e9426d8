import * as z from 'zod'
import {
  type CalendarEvent,
  type CalendarScanProgress,
  calendarScanProgressSchema,
} from '../../shared/records/calendar.ts'

const mostEvents = 20_000

/** The list stays the same one: its events are checked one by one where they come in. */
export const eventListSchema = z.custom<CalendarEvent[]>(
  (list) => Array.isArray(list) && list.length <= mostEvents,
  'A calendar may have 20,000 events.',
)

export const progressFrameSchema = calendarScanProgressSchema.extend({ events: eventListSchema })

/** Fails when a scan has outgrown what can be saved of it. */
export function checkScanProgress(progress: CalendarScanProgress): CalendarScanProgress {
  return progressFrameSchema.parse(progress)
}
