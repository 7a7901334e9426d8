/*
 * Shows the next meeting of the selected day's calendar, with buttons to open its briefing, join
 * it or go to the calendar. The date context gives the day, useNextMeeting gives the calendar and
 * the meeting, and describeMeeting turns them into texts. A failure of the date comes first, then
 * a line for the empty panel, and only then the meeting. Buttons that lead elsewhere update the
 * shared Today session and then navigate, so the view they open finds its day or briefing there.
 */
import { CalendarDays, Video } from 'lucide-react'
import type { CalendarEvent, CalendarSnapshot } from '../../../../shared/records/calendar.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import { useAction } from '../../shell/state/useAction.ts'
import { EmptyPanel } from '../panel/EmptyPanel.tsx'
import { useReportPanelEmpty } from '../panel/PanelFrameContext.ts'
import { useDashboardDate } from '../session/DashboardDate.tsx'
import { useTodaySession } from '../session/TodaySession.tsx'
import { showBriefing } from '../session/useMeetingBriefing.ts'
import { describeMeeting } from './describeMeeting.ts'
import styles from './UpNextPanel.module.css'
import { useNextMeeting } from './useNextMeeting.ts'

interface Props {
  navigate: (path: string) => void
}

/** Where the user has to be next, and what was prepared for it. */
export function UpNextPanel({ navigate }: Props) {
  const { context, failure, readAgain, selectedDate } = useDashboardDate()
  const { update } = useTodaySession()
  const { calendar, isUnavailable, now, meeting, briefing } = useNextMeeting(selectedDate)
  // Reports empty only once a calendar is there, so a panel that is still loading does not count
  // as empty.
  useReportPanelEmpty(calendar !== null && !meeting)

  const openCalendar = (date: string | null) => {
    // The calendar's own idea of today goes first; the date context serves while no calendar has
    // been read.
    const isToday = date === (calendar?.today ?? context?.localDate)
    // Today is stored as null and not as its date. For a today of 2026-03-11, opening 2026-03-12
    // stores that date, while opening 2026-03-11 stores null.
    update((state) => ({
      ...state,
      view: 'calendar',
      calendarMode: 'day',
      calendarDate: isToday ? null : date,
    }))
    navigate(`${AppRoutes.today}?view=calendar`)
  }
  if (failure)
    return (
      <Notice tone="danger" onRetry={readAgain}>
        {failure}
      </Notice>
    )
  // Covers loading, an unavailable calendar and a calendar without a meeting; emptyLine tells them
  // apart. Below this point both values are known to be there.
  if (!calendar || !meeting) {
    return (
      <EmptyPanel
        icon={CalendarDays}
        action={
          <Button small onClick={() => openCalendar(selectedDate)}>
            Open calendar
          </Button>
        }
      >
        {emptyLine(calendar, isUnavailable)}
      </EmptyPanel>
    )
  }

  // startDate is not shown; it picks the day for the calendar button. If the meeting began before
  // the range, the selected day is opened instead: with a range from 2026-03-11, a start on
  // 2026-03-10 would lie outside it.
  const { startDate, ...facts } = describeMeeting(meeting, calendar, now)
  // One account that is not current is enough, even if the meeting belongs to another, because a
  // missing update there could hold an earlier meeting.
  const isSaved =
    isUnavailable || calendar.accounts.some(({ freshness }) => freshness !== 'current')
  return (
    <div className={styles.meeting}>
      <div className={styles.when}>
        <p className={styles.status}>{facts.status}</p>
        <p className={styles.time}>{facts.time}</p>
        <p className={styles.small}>{[facts.date, facts.zone].filter(Boolean).join(' · ')}</p>
      </div>
      <div className={styles.what}>
        <h3 dir="auto" title={facts.title}>
          {facts.title}
        </h3>
        {facts.attendees && (
          <p className={styles.people} title={meeting.attendees.join(', ')}>
            {facts.attendees}
          </p>
        )}
        <p className={styles.small}>
          {facts.account}
          {isSaved && ' · Saved calendar · updates may be missing'}
        </p>
      </div>
      <div className={styles.actions}>
        {briefing && (
          <Button
            kind="primary"
            onClick={() => {
              update((state) => showBriefing(state, briefing, calendar.today))
              navigate(`${AppRoutes.today}?view=briefing`)
            }}
          >
            Open briefing
          </Button>
        )}
        {meeting.joinUrl && (
          <JoinButton key={meeting.eventKey} meeting={meeting} calendar={calendar} />
        )}
        {!briefing && !meeting.joinUrl && (
          <Button
            onClick={() => openCalendar(startDate < calendar.range.from ? selectedDate : startDate)}
          >
            Open calendar
          </Button>
        )}
      </div>
    </div>
  )
}

/**
 * The panel keys this button by the event, so when the next meeting changes, a failure from the
 * previous one does not stay under the new button.
 */
function JoinButton({ meeting, calendar }: { meeting: CalendarEvent; calendar: CalendarSnapshot }) {
  const { run, running, failure } = useAction<'join'>()
  const join = () =>
    run(
      'join',
      async () => {
        const { opened } = await BridgeClient.openCalendarEvent(
          calendar.range,
          meeting.eventKey,
          'join',
        )
        // An answer of not opened is no rejection by itself. Throwing makes it end in the same
        // message as a failed call.
        if (!opened) throw new Error('The meeting was not opened.')
      },
      () => 'This meeting could not be opened. Try from Calendar.',
    )
  return (
    <>
      <Button icon={<Video size={16} aria-hidden />} disabled={running !== null} onClick={join}>
        Join
      </Button>
      {failure && (
        <p role="alert" className={styles.failure}>
          {failure}
        </p>
      )}
    </>
  )
}

/**
 * The order of the checks matters, since several can hold at once and the first one decides.
 */
function emptyLine(calendar: CalendarSnapshot | null, isUnavailable: boolean) {
  if (isUnavailable) return 'Calendar temporarily unavailable'
  // Stands after the check for unavailability, or a calendar that could not be read would seem to
  // load forever.
  if (!calendar) return 'Loading your next meeting…'
  const { accounts } = calendar
  if (accounts.length === 0) return 'Connect a calendar to see what’s next'
  // Must precede the next check, because 'missing' is also not 'current'. With one current and one
  // missing account, the line says that these dates were not checked.
  if (accounts.some(({ freshness }) => freshness === 'missing'))
    return 'Calendar hasn’t been checked for these dates'
  if (accounts.some(({ freshness }) => freshness !== 'current'))
    return 'No upcoming meetings in the saved calendar'
  // Reached only when every account is current, so the plain statement is justified.
  return 'No meetings in the next 7 days'
}
