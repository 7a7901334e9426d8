import { Temporal } from 'temporal-polyfill'
import type { CalendarRange } from '../records/calendar.ts'
import type { SetupHistoryRange, SetupHistoryWindow } from '../records/setupJourney.ts'

export interface SetupHistorySlice {
  /** How many days before the anchor it begins. */
  offset: 30 | 60 | 90
  key: '30' | '60' | '90'
  historyRange: SetupHistoryRange
  /** The same as dates of the user's calendar. */
  calendarRange: CalendarRange
}

/** The chosen days of history, in parts of 30 days, the latest first. */
export function setupHistoryWindows(
  anchor: string,
  timeZone: string,
  days: SetupHistoryWindow,
): SetupHistorySlice[] {
  return ([30, 60, 90] as const)
    .filter((offset) => offset <= days)
    .map((offset) => {
      const from = daysBefore(anchor, timeZone, offset)
      const through = daysBefore(anchor, timeZone, offset - 30)
      return {
        offset,
        key: `${offset}`,
        historyRange: { from: momentOf(from), through: momentOf(through) },
        calendarRange: { from: dateOf(from), to: dateOf(through) },
      }
    })
}

/** The last days before the anchor, which are read before all older history. */
export function setupRecentRange(anchor: string, timeZone: string): SetupHistoryRange {
  return {
    from: momentOf(daysBefore(anchor, timeZone, 7)),
    through: momentOf(daysBefore(anchor, timeZone, 0)),
  }
}

/** Days of the calendar, not of 24 hours: the clocks may have changed since. */
function daysBefore(anchor: string, timeZone: string, days: number) {
  return Temporal.Instant.from(anchor).toZonedDateTimeISO(timeZone).subtract({ days })
}

function momentOf(time: Temporal.ZonedDateTime) {
  return new Date(time.epochMilliseconds).toISOString()
}

function dateOf(time: Temporal.ZonedDateTime) {
  return time.toPlainDate().toString()
}
