/*
 * Shows the briefing of one day, with a date navigator above it. The day is kept in the shared
 * Today session, and settleBriefingDate adjusts it to the current date: once while rendering, for
 * what is drawn, and once in an effect that stores the result. The navigator and the view both
 * change the day through selectDate.
 */
import { useEffect } from 'react'
import { briefingDates } from '../../../../shared/briefingDates.ts'
import { formatTime } from '../../shell/helpers/formatTime.ts'
import { useDashboardDate } from '../session/DashboardDate.tsx'
import { DateNavigator } from '../session/DateNavigator.tsx'
import { useTodaySession } from '../session/TodaySession.tsx'
import { UnreadDate } from '../session/UnreadDate.tsx'
import { TodayHead } from '../TodayHead.tsx'
import { BriefingView } from './BriefingView.tsx'
import { settleBriefingDate } from './settleBriefingDate.ts'

/** The briefing of one day, from those of the last months to the coming week. */
export function TodayBriefingPage() {
  const { context, selectedDate } = useDashboardDate()
  const { state, update } = useTodaySession()
  const today = context?.localDate
  useEffect(() => {
    // This settles the state handed to the updater, not the one of this render. A settled state
    // comes back as the same object, so running it again changes nothing.
    if (today) update((state) => settleBriefingDate(state, today, selectedDate))
  }, [update, today, selectedDate])
  if (!today) return <UnreadDate>Loading briefing…</UnreadDate>

  // The effect runs after the render, so the date is settled here, too: the stored one may still
  // be null or yesterday's. The result is never null, as the last resort is today.
  const date = settleBriefingDate(state, today, selectedDate).briefingDate!
  const dates = briefingDates(today)
  const selectDate = (date: string) => {
    // Dates written like 2026-03-11 sort as text in calendar order, so plain comparison is enough.
    if (date < dates.first || date > dates.last) return
    update((state) => ({
      ...state,
      briefingDate: date,
      briefingFollowsToday: date === today,
    }))
  }
  return (
    <>
      <TodayHead title={date === today ? null : formatTime(date, 'longWeekdayDate')}>
        <DateNavigator
          label="Briefing date"
          today={today}
          selectedDate={date}
          {...dates}
          onSelectDate={selectDate}
        />
      </TodayHead>
      <BriefingView key={date} date={date} today={today} onSelectDate={selectDate} />
    </>
  )
}
