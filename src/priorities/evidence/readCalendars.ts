import type { CalendarRefreshService } from '../../calendar/refresh/CalendarRefreshService.ts'
import type { CalendarEvent, CalendarRange } from '../../shared/records/calendar.ts'
import type { SetupHistorySlice } from '../../shared/setup/setupHistoryWindows.ts'
import { shiftLocalDate } from '../../shared/shiftLocalDate.ts'

interface Request {
  localDate: string
  slices: SetupHistorySlice[]
  /** Calendars that count as fresh as long as nobody has read them again. */
  freshBefore?: readonly string[]
  /** Also what was read long ago. */
  anyAge: boolean
}

/** The events of the coming week and of each part of the history, from calendars that are up to date. */
export async function readCalendars(
  calendar: Pick<CalendarRefreshService, 'query'> | undefined,
  { localDate, slices, freshBefore = [], anyAge }: Request,
): Promise<{ events: CalendarEvent[][]; fresh: string[]; outdated: CalendarEvent[] }> {
  if (!calendar) return { events: [], fresh: [], outdated: [] }
  const read = async (range: CalendarRange, historical = false) => {
    const { accounts, events } = await calendar.query(range, { historical })
    const fresh = accounts
      .map(({ accountId, freshness, refreshedAt }) => {
        const key = [accountId, range.from, refreshedAt].join(' ')
        return { accountId, key, isFresh: freshness === 'current' || freshBefore.includes(key) }
      })
      .filter(({ isFresh }) => isFresh)
    const usable = new Set(fresh.map(({ accountId }) => accountId))
    return {
      events: events.filter(({ accountId }) => anyAge || usable.has(accountId)),
      fresh: fresh.map(({ key }) => key),
      outdated: events.filter(({ accountId }) => !usable.has(accountId)),
    }
  }
  const answers = await Promise.all([
    read({ from: localDate, to: shiftLocalDate(localDate, 7) }),
    ...slices.map(({ calendarRange }) => read(calendarRange, true)),
  ])
  return {
    events: answers.map(({ events }) => events),
    fresh: answers.flatMap(({ fresh }) => fresh),
    // Of the coming week only: a meeting that is over is no priority.
    outdated: answers[0]!.outdated,
  }
}
