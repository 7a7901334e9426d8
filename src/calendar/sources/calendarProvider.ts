import type { CalendarAccount } from '../../shared/records/calendar.ts'

/** Whose calendar it is, as the log names it. */
export function calendarProvider({ connectorId }: Pick<CalendarAccount, 'connectorId'>) {
  return connectorId === 'google-calendar' ? 'google' : 'microsoft'
}
