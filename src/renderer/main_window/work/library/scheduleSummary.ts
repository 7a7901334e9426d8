/*
 * Puts a schedule into a few words and holds the names for its numbered days and weeks.
 */
import type { RoutineSchedule } from '../../../../shared/records/routines.ts'

/**
 * The order matters: weekday 1 is Monday and 7 is Sunday, one more than the index.
 */
export const dayNames = [
  'Monday',
  'Tuesday',
  'Wednesday',
  'Thursday',
  'Friday',
  'Saturday',
  'Sunday',
]
export const weekNames = ['First', 'Second', 'Third', 'Fourth', 'Fifth']

/** When a routine runs, in a few words. */
export function scheduleSummary(schedule: RoutineSchedule) {
  switch (schedule.frequency) {
    case 'hourly':
      // Minute 5 gives "Hourly · :05".
      return `Hourly · :${String(schedule.minute).padStart(2, '0')}`
    case 'daily':
      return 'Daily'
    case 'weekdays':
      return 'Weekdays'
    case 'weekly':
      return `Weekly · ${shortDay(schedule.weekday)}`
    case 'monthly':
      return `Monthly · ${weekNames[schedule.weekOfMonth - 1] ?? ''} ${shortDay(schedule.weekday)}`
  }
}

/**
 * Weekday 3 gives "Wed". A number outside 1 to 7 gives an empty text.
 */
const shortDay = (weekday: number) => dayNames[weekday - 1]?.slice(0, 3) ?? ''
