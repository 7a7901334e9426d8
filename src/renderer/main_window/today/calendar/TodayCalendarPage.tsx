import { LoadingPanel } from '../../shell/elements/LoadingPanel.tsx'
import { useDashboardDate } from '../session/DashboardDate.tsx'
import { TodayHead } from '../TodayHead.tsx'
import { CalendarView } from './CalendarView.tsx'

/** The user's calendars, as they were last read. */
export function TodayCalendarPage() {
  const today = useDashboardDate().context?.localDate
  return (
    <>
      <TodayHead />
      {today ? <CalendarView today={today} /> : <LoadingPanel>Loading calendar…</LoadingPanel>}
    </>
  )
}
