import * as z from 'zod'
import {
  type CalendarEvent,
  type CalendarScanProgress,
  calendarScanProgressSchema,
} from '../../shared/records/calendar.ts'

/** Events are checked one by one where they come in. */
export const eventListSchema = z.array(z.custom<CalendarEvent>()).max(20_000)

export const progressFrameSchema = calendarScanProgressSchema.extend({ events: eventListSchema })

/** Fails when a scan has outgrown what can be saved of it. */
export function checkScanProgress(progress: CalendarScanProgress): CalendarScanProgress {
  return progressFrameSchema.parse(progress)
}
