/*
 * Defines the channels that read a range of the calendar, refresh it and open its events.
 */
import * as z from 'zod'
import { calendarRangeSchema, shownCalendarSchema } from '../records/calendar.ts'
import { routineOccurrenceSchema } from '../records/routineOccurrence.ts'
import { recordIdSchema } from '../records/scalars.ts'
import { event, opened, request, strictlyNothing } from './channel.ts'

/**
 * A refresh answers with a routine occurrence, not with the calendar; what is shown comes from
 * 'calendar.get', which takes the same kind of range.
 */
export const calendarChannels = {
  'calendar.get': request(calendarRangeSchema, shownCalendarSchema),
  'calendar.refresh': request(calendarRangeSchema, routineOccurrenceSchema),
  /** Opens an event's online meeting, or its page at the calendar provider. */
  'calendar.open': request(
    z.strictObject({
      range: calendarRangeSchema,
      eventKey: recordIdSchema,
      target: z.enum(['join', 'provider']),
    }),
    opened,
  ),

  'calendar.changed': event(strictlyNothing),
}
