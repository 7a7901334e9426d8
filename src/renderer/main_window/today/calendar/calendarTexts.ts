/*
 * Puts calendar events and accounts into the words and colour names that the views show.
 */
import type { CalendarEvent, CalendarSnapshot } from '../../../../shared/records/calendar.ts'
import { formatTime } from '../../shell/helpers/formatTime.ts'

export type CalendarViewAccount = CalendarSnapshot['accounts'][number]

/**
 * Only clock times are given, so an event that ends on another day doesn't show that here.
 */
export function calendarEventTimeText({ allDay, start, end }: CalendarEvent, timeZone: string) {
  if (allDay) return 'All day'
  return `${formatTime(start, 'clockTime', timeZone)}–${formatTime(end, 'clockTime', timeZone)}`
}

/**
 * Each role brings its own separator, so an unassigned account shows its bare label.
 */
const roles = { work: ' · Work', personal: ' · Personal', unassigned: '' }

export const calendarAccountLabel = (account: CalendarViewAccount | undefined) =>
  account ? account.label + roles[account.role] : 'Calendar'

/** Whose colour an account has. */
export function accountProviderColor(connectorId: string | undefined) {
  if (connectorId === 'gmail' || connectorId === 'google-calendar') return 'google'
  if (connectorId === 'microsoft-mail' || connectorId === 'microsoft-calendar') return 'microsoft'
  return 'other'
}
