/*
 * Builds calendar events that depend only on the arguments, so the same call gives the same
 * calendar every time.
 */
import type { CalendarEvent } from '../src/shared/records/calendar.ts'

/** One each two and a half hours, from the first time on. */
export function makeEvents(
  account: string,
  count: number,
  firstMs = Date.parse('2030-01-01T07:00:00Z'),
): CalendarEvent[] {
  // 9,000,000 ms are two and a half hours and 1,800,000 ms half an hour: by default the first
  // event runs from 07:00 to 07:30, the second from 09:30, and none overlap.
  return Array.from({ length: count }, (_, index) => ({
    eventKey: `${account}-${index}`,
    accountId: account,
    calendarId: 'primary',
    providerEventId: `${account}-${index}`,
    title: `Meeting ${index}`,
    description: 'We talk about the plans of the harbor and what is left to do. '.repeat(40),
    descriptionTruncated: false,
    allDay: false,
    start: new Date(firstMs + index * 9_000_000).toISOString(),
    end: new Date(firstMs + index * 9_000_000 + 1_800_000).toISOString(),
    timezone: 'Europe/Berlin',
    location: 'Room 4',
    attendees: ['ben@ortiz.example', 'cleo@harbor.example'],
    joinUrl: 'https://meet.example/harbor',
    openUrl: 'https://calendar.example/event',
    recurring: false,
  }))
}
