import { shiftLocalDate } from './shiftLocalDate.ts'

/** Briefings are prepared for today and the six days after it. */
export const briefedDays = 7
const keptDays = 90

/** The first and the last day that can have a briefing. */
export const briefingDates = (today: string) => ({
  first: shiftLocalDate(today, 1 - keptDays),
  last: shiftLocalDate(today, briefedDays - 1),
})
