/*
 * Draws the controls of the calendar: moving in time and choosing the view on one line, the
 * account filter, legend, status and refresh on the other. Changes of date and view go up through
 * onShow, while the filter is written straight to the Today session. The view and filter in force
 * are read from that session, too, whereas the date comes from CalendarView.
 */
import { ChevronLeft, ChevronRight, RefreshCw } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../../shell/elements/Button.tsx'
import { DateInput } from '../../shell/elements/DateInput.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { SegmentedControl } from '../../shell/elements/SegmentedControl.tsx'
import { formatTime } from '../../shell/helpers/formatTime.ts'
import { timeZoneDisplayName } from '../../shell/helpers/timeZoneDisplayName.ts'
import { useTodaySession } from '../session/TodaySession.tsx'
import styles from './CalendarToolbar.module.css'
import { type CalendarMode, shiftCalendarDate } from './calendarDates.ts'
import {
  accountProviderColor,
  type CalendarViewAccount,
  calendarAccountLabel,
} from './calendarTexts.ts'
import colors from './eventColors.module.css'
import type { Calendar } from './useCalendar.ts'

interface Props {
  date: string
  /**
   * Where the "Today" button leads. It is the snapshot's own today once one has been read.
   */
  today: string
  calendar: Calendar
  /** Those whose events are shown. */
  accounts: readonly CalendarViewAccount[]
  /**
   * Null leaves out its box. CalendarView passes null while there are no accounts, and then has
   * the page itself show the status or what takes its place.
   */
  status: ReactNode
  /**
   * Takes date and view together, so each control passes on the one that it does not change: the
   * arrows keep the view, the view switch keeps the date. The date field calls it only with a
   * value, so clearing the field leaves the calendar where it is.
   */
  onShow: (date: string, mode: CalendarMode) => void
}

/**
 * Declared const so that the values stay literal types: widened to string, they would no longer
 * fit the CalendarMode that onShow takes.
 */
const modes = [
  { value: 'day', label: 'Day' },
  { value: 'week', label: 'Week' },
  { value: 'month', label: 'Month' },
] as const

/**
 * Their order here is the order of the buttons. Accounts with the role "unassigned" appear to the
 * user as "Other".
 */
const filters = [
  { role: 'work', label: 'Work' },
  { role: 'personal', label: 'Personal' },
  { role: 'unassigned', label: 'Other' },
] as const

/** Two lines: where in time the user is, and whose events they see. */
export function CalendarToolbar({ date, today, calendar, accounts, status, onShow }: Props) {
  const { state, update } = useTodaySession()
  const { calendarMode: mode, calendarFilter: filter } = state
  // A progress other than null means that a refresh is running. The button is disabled meanwhile,
  // so a second click cannot start another.
  const { snapshot, progress, refresh } = calendar
  // Before the first snapshot this is a set made from undefined, which is empty, so "All accounts"
  // stands alone.
  const roles = new Set(snapshot?.accounts.map(({ role }) => role))
  // Roles that no account has get no button: with work accounts only, the row reads "All
  // accounts", "Work". The roles come from the whole snapshot and not from the accounts prop,
  // which is already filtered: otherwise choosing "Work" would remove the "Personal" button.
  const present = filters.filter(({ role }) => roles.has(role))
  return (
    <header className={styles.toolbar}>
      <div className={styles.line}>
        <h2 className={styles.month} aria-live="polite">
          {formatTime(date, 'month')}
        </h2>
        <IconButton
          small
          label={`Previous ${mode}`}
          icon={<ChevronLeft size={16} />}
          onClick={() => onShow(shiftCalendarDate(date, mode, -1), mode)}
        />
        <IconButton
          small
          label={`Next ${mode}`}
          icon={<ChevronRight size={16} />}
          onClick={() => onShow(shiftCalendarDate(date, mode, 1), mode)}
        />
        <Button small kind="quiet" onClick={() => onShow(today, mode)}>
          Today
        </Button>
        <DateInput
          aria-label="Calendar date"
          className={styles.date}
          value={date}
          onChange={(date) => date && onShow(date, mode)}
        />
        <div className={styles.modes}>
          <SegmentedControl
            label="Calendar view"
            options={modes}
            value={mode}
            onChange={(mode) => onShow(date, mode)}
          />
        </div>
      </div>
      <div className={styles.line}>
        <fieldset className={styles.filters} aria-label="Calendar accounts">
          {[{ role: 'all', label: 'All accounts' } as const, ...present].map(({ role, label }) => (
            <Button
              key={role}
              small
              kind="quiet"
              aria-pressed={role === filter}
              onClick={() => update((state) => ({ ...state, calendarFilter: role }))}
            >
              {label}
            </Button>
          ))}
        </fieldset>
        <ul className={styles.legend} aria-label="Calendar account colors">
          {accounts.map((account) => (
            <li
              key={account.accountId}
              className={colors[accountProviderColor(account.connectorId)]}
              title={account.address ?? undefined}
            >
              {calendarAccountLabel(account)}
            </li>
          ))}
        </ul>
        <span className={styles.zone}>{timeZoneDisplayName(snapshot?.timezone ?? 'UTC')}</span>
        {status && <div className={styles.status}>{status}</div>}
        <Button
          small
          kind="quiet"
          icon={<RefreshCw size={16} aria-hidden />}
          busy={progress !== null}
          disabled={progress !== null}
          onClick={refresh}
        >
          {progress ? 'Refreshing…' : 'Refresh'}
        </Button>
      </div>
    </header>
  )
}
