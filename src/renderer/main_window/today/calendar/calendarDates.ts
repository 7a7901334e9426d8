import type { CalendarRange } from '../../../../shared/records/calendar.ts'
import { shiftLocalDate } from '../../../../shared/shiftLocalDate.ts'
import type { TodaySessionState } from '../session/TodaySession.tsx'

export type CalendarMode = TodaySessionState['calendarMode']

const days = { day: 1, week: 7, month: 42 } as const

/** What the calendar shows around a date: its weeks begin on Sunday, and a month has six of them. */
export function calendarRange(date: string, mode: CalendarMode): CalendarRange {
  const anchor = mode === 'month' ? firstOfMonth(date) : date
  const from = mode === 'day' ? anchor : shiftLocalDate(anchor, -weekdayOf(anchor))
  return { from, to: shiftLocalDate(from, days[mode]) }
}

export function datesOfRange({ from, to }: CalendarRange) {
  const dates: string[] = []
  for (let date = from; date < to; date = shiftLocalDate(date, 1)) dates.push(date)
  return dates
}

/** The date that the next view shows, or the one before it. */
export function shiftCalendarDate(date: string, mode: CalendarMode, steps: 1 | -1) {
  if (mode !== 'month') return shiftLocalDate(date, steps * days[mode])
  const [year, month, day] = date.split('-').map(Number) as [number, number, number]
  const lastDay = new Date(Date.UTC(year, month + steps, 0)).getUTCDate()
  // One month before the 31st of March is the last of February.
  const shifted = Date.UTC(year, month - 1 + steps, Math.min(day, lastDay))
  return new Date(shifted).toISOString().slice(0, 10)
}

const firstOfMonth = (date: string) => `${date.slice(0, 8)}01`

const weekdayOf = (date: string) => new Date(`${date}T12:00:00Z`).getUTCDay()
