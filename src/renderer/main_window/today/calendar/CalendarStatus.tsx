/*
 * Turns the state of the calendar into one line of text, with links where the user can act. The
 * cases are tried in turn and the first that applies wins: progress, failure, no accounts, doubt,
 * and finally the time of the update. The line is a polite live region, so screen readers announce
 * its changes without interrupting.
 */
import { useNavigate } from 'react-router'
import { Button } from '../../shell/elements/Button.tsx'
import { formatTime } from '../../shell/helpers/formatTime.ts'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import styles from './CalendarStatus.module.css'
import type { Calendar } from './useCalendar.ts'

/** How far what is shown can be trusted, and what to do about it. */
export function CalendarStatus({ calendar }: { calendar: Calendar }) {
  const navigate = useNavigate()
  const { snapshot, latestRun, progress, failure, readAgain } = calendar
  const link = (text: string, go: () => void) => (
    <Button small kind="quiet" className={styles.link} onClick={go}>
      {text}
    </Button>
  )
  return (
    <div className={styles.status} aria-live="polite">
      {content()}
    </div>
  )

  function content() {
    // Progress comes first, so that a failure from before is not shown while a new reading is
    // under way.
    if (progress) return progress
    if (failure)
      return (
        <span role="alert" className={styles.failure}>
          {failure} {link('Try again', readAgain)}
        </span>
      )
    const accounts = snapshot?.accounts ?? []
    // A snapshot that is still absent looks the same as one without accounts. CalendarView
    // therefore draws this status only once there is a snapshot.
    if (accounts.length === 0)
      return (
        <>
          Connect a calendar in{' '}
          {link('Settings', () => navigate(`${AppRoutes.settings}?section=connectors`))}.
        </>
      )
    const doubt = doubtAbout(calendar)
    if (!doubt) return `Updated ${formatTime(oldestRefresh(accounts), 'clockTime')}`
    // The id goes into a query string below, where characters such as & would otherwise cut it
    // short.
    const run = latestRun && encodeURIComponent(latestRun.occurrenceId)
    return (
      <>
        <span title={doubt}>{doubt}</span>{' '}
        {run &&
          link('View refresh', () => navigate(`${AppRoutes.work}?tab=history&occurrence=${run}`))}
      </>
    )
  }
}

/**
 * Gives the reason for doubt, or null if there is none. The latest run is asked first, so one that
 * failed, was blocked or was only partial is reported even when each account counts as current.
 */
function doubtAbout({ snapshot, latestRun }: Calendar) {
  const accounts = snapshot?.accounts ?? []
  if (latestRun && ['failed', 'partial', 'blocked'].includes(latestRun.state))
    return latestRun.message
  if (accounts.every(({ freshness }) => freshness === 'current')) return null
  if (accounts.some(({ issue }) => issue)) return 'Calendar refresh is incomplete.'
  // This needs all accounts to be missing. If one is missing and another current, the more general
  // text below is used.
  if (accounts.every(({ freshness }) => freshness === 'missing'))
    return 'This date range hasn’t been refreshed yet.'
  return 'Some calendar events may be out of date.'
}

/**
 * The oldest time is the one that holds for all accounts: if one was read at 09:00 and another at
 * 09:30, the line says 09:00. The list must not be empty, which the caller has checked before.
 */
const oldestRefresh = (accounts: { refreshedAt: string | null }[]) =>
  accounts.map(({ refreshedAt }) => refreshedAt ?? '').toSorted()[0]!
