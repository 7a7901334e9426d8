import type { CalendarEvent } from '../../../../shared/records/calendar.ts'
import type { CalendarViewAccount } from './calendarTexts.ts'

/** What each form of the calendar draws. */
export interface CalendarDays {
  today: string
  timezone: string
  days: CalendarDay[]
  accountOf: (event: CalendarEvent) => CalendarViewAccount | undefined
  onSelectEvent: (event: CalendarEvent) => void
  onSelectDay: (date: string) => void
}

export interface CalendarDay {
  date: string
  /** All-day events first, then by their start. */
  events: CalendarEvent[]
}
