/*
 * Puts the calendar page together. The session gives date, view and filter; the first two make a
 * range, useCalendar reads it, and the snapshot is sorted into days for the grid and the agenda.
 * Clicks come back as the key of an event, which opens the dialog, or as a new date, which is
 * written to the session. With no accounts to draw, a failure, the status or a loading panel takes
 * the place of the days.
 */
import { Calendar } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useNavigate } from 'react-router'
import type { CalendarEvent } from '../../../../shared/records/calendar.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { LoadingPanel } from '../../shell/elements/LoadingPanel.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import { composerErrand } from '../../shell/state/ConversationErrand.ts'
import { useTodaySession } from '../session/TodaySession.tsx'
import { showBriefing } from '../session/useMeetingBriefing.ts'
import { CalendarAgenda } from './CalendarAgenda.tsx'
import type { CalendarDays } from './CalendarDays.ts'
import { CalendarEventDialog } from './CalendarEventDialog.tsx'
import { CalendarStatus } from './CalendarStatus.tsx'
import { CalendarToolbar } from './CalendarToolbar.tsx'
import styles from './CalendarView.module.css'
import { type CalendarMode, calendarRange } from './calendarDates.ts'
import { eventsByDate } from './eventsByDate.ts'
import { HourGrid } from './HourGrid.tsx'
import { MonthGrid } from './MonthGrid.tsx'
import { prepareEventText } from './prepareEventText.ts'
import { useCalendar } from './useCalendar.ts'

/**
 * The given today stands in for a calendar date of null, and for the snapshot's own today until a
 * snapshot is there.
 */
export function CalendarView({ today }: { today: string }) {
  const navigate = useNavigate()
  const { state, update } = useTodaySession()
  // Only the key is kept, and the event is looked up in the current snapshot at each render. The
  // dialog thus shows the newest data, and disappears if the event does.
  const [selectedKey, setSelectedKey] = useState<string | null>(null)
  const { calendarMode: mode, calendarFilter: filter } = state
  const date = state.calendarDate ?? today
  // Kept as the same object while date and view are unchanged. A new object on each render would
  // make the days below be sorted anew every time.
  const range = useMemo(() => calendarRange(date, mode), [date, mode])
  const calendar = useCalendar(range)
  const { snapshot } = calendar

  const show = (date: string, mode: CalendarMode) => {
    // Any move in time or change of view closes the dialog, whose event may lie outside the new
    // range.
    setSelectedKey(null)
    // As a date, today would soon be yesterday.
    update((state) => ({
      ...state,
      calendarDate: date === (snapshot?.today ?? today) ? null : date,
      calendarMode: mode,
    }))
  }
  // These feed the legend and the agenda's isIncomplete, so a missing account that the filter
  // hides does not mark the agenda's empty days as not refreshed.
  const accounts = snapshot?.accounts.filter(({ role }) => filter === 'all' || role === filter)
  const days = useMemo(
    () => (snapshot ? eventsByDate(snapshot, range, filter) : []),
    [snapshot, range, filter],
  )

  const status = <CalendarStatus calendar={calendar} />
  // Searched among all events, not just the filtered ones, so changing the filter does not close
  // the dialog.
  const selected = snapshot?.events.find(({ eventKey }) => eventKey === selectedKey)
  const accountOf = (event: CalendarEvent) =>
    snapshot?.accounts.find(({ accountId }) => accountId === event.accountId)
  // One object for all forms of the calendar, so that grid and agenda draw the same days and react
  // to clicks alike.
  const shown: CalendarDays | null = snapshot && {
    today: snapshot.today,
    timezone: snapshot.timezone,
    days,
    accountOf,
    onSelectEvent: ({ eventKey }) => setSelectedKey(eventKey),
    onSelectDay: (date) => show(date, 'day'),
  }
  // As the React key of the hour grid, it makes a new range or view start with a fresh grid
  // instead of one that carries over its state. The month grid has no such key and is kept from
  // month to month.
  const scrollKey = `calendar:${mode}:${range.from}:${range.to}`
  return (
    <div className={styles.calendar} data-fills-page>
      <CalendarToolbar
        date={date}
        today={snapshot?.today ?? today}
        calendar={calendar}
        accounts={accounts ?? []}
        status={snapshot?.accounts.length ? status : null}
        onShow={show}
      />
      {shown && snapshot?.accounts.length ? (
        <>
          {mode === 'month' ? (
            <MonthGrid {...shown} month={date.slice(0, 7)} />
          ) : (
            <HourGrid key={scrollKey} {...shown} scrollKey={scrollKey} />
          )}
          <CalendarAgenda
            {...shown}
            scrollKey={`${scrollKey}:page`}
            isIncomplete={!!accounts?.some(({ freshness }) => freshness === 'missing')}
          />
        </>
      ) : calendar.failure ? (
        <Notice
          tone="danger"
          action={
            <Button small onClick={calendar.readAgain}>
              Try again
            </Button>
          }
        >
          {calendar.failure}
        </Notice>
      ) : snapshot ? (
        <div className={styles.nothing}>
          <Calendar size={20} strokeWidth={1.5} aria-hidden />
          {status}
        </div>
      ) : (
        <LoadingPanel>Loading calendar…</LoadingPanel>
      )}
      {selected && snapshot && (
        <CalendarEventDialog
          event={selected}
          account={accountOf(selected)}
          timezone={snapshot.timezone}
          calendar={calendar}
          onClose={() => {
            setSelectedKey(null)
            // The failure lives in the shared calendar object, so without this it would stay in
            // the status line after the dialog has closed.
            calendar.forgetFailure()
          }}
          onOpenBriefing={(briefing) => {
            // The briefing page takes its day from the session, not from the address, so the day
            // is stored along with the navigation. The two fields after the spread win over
            // whatever showBriefing returns for them, and keep the selected date in step with the
            // briefing.
            update((state) => ({
              ...showBriefing(state, briefing, snapshot.today),
              selectedDate: briefing.date,
              followsToday: briefing.date === snapshot.today,
            }))
            navigate(`${AppRoutes.today}?view=briefing`)
          }}
          onAsk={() => {
            // The text travels as navigation state next to the errand, so it does not appear in
            // the address.
            const calendarPrompt = prepareEventText(selected, snapshot)
            navigate(AppRoutes.conversations, { state: { ...composerErrand(), calendarPrompt } })
          }}
        />
      )}
    </div>
  )
}
