/*
 * Shows the calendar once the dashboard's context gives the local date; until then a loading text
 * stands below the head, so CalendarView always has a date.
 */
import { useDashboardDate } from '../session/DashboardDate.tsx'
import { UnreadDate } from '../session/UnreadDate.tsx'
import { TodayHead } from '../TodayHead.tsx'
import { CalendarView } from './CalendarView.tsx'

/** The user's calendars, as they were last read. */
export function TodayCalendarPage() {
  const today = useDashboardDate().context?.localDate
  return (
    <>
      <TodayHead />
      {today ? <CalendarView today={today} /> : <UnreadDate>Loading calendar…</UnreadDate>}
    </>
  )
}
