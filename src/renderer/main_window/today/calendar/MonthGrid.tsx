/*
 * Draws a month as one flat list of day cells under a row of weekday names. Both come from the
 * same days, whose order and number the caller decides; events keep the order they arrive in.
 * Pressing a date or an event only calls back to the owner.
 */
import { formatTime } from '../../shell/helpers/formatTime.ts'
import type { CalendarDays } from './CalendarDays.ts'
import { CalendarEventButton } from './CalendarEventButton.tsx'
import styles from './MonthGrid.module.css'

/**
 * The month is compared as the start of each date: with "2026-03", "2026-02-28" is marked as
 * outside.
 */
interface Props extends CalendarDays {
  /** "2026-03"; the days around it are there, too. */
  month: string
}

/**
 * The first seven days give the headings, so the days must come in whole weeks for each to stand
 * under its own weekday.
 */
export function MonthGrid(props: Props) {
  const { month, today, timezone, days, accountOf, onSelectEvent, onSelectDay } = props
  return (
    <section className={styles.sheet} aria-label="Month calendar">
      {days.slice(0, 7).map(({ date }) => (
        <span key={date} className={styles.weekday}>
          {formatTime(date, 'weekday')}
        </span>
      ))}
      {days.map(({ date, events }) => (
        <div key={date} className={styles.day} data-outside={!date.startsWith(month) || undefined}>
          <button
            type="button"
            aria-label={formatTime(date, 'longDate')}
            aria-current={date === today ? 'date' : undefined}
            className={styles.date}
            onClick={() => onSelectDay(date)}
          >
            {Number(date.slice(8))}
          </button>
          <div className={styles.events}>
            {events.map((event) => (
              <CalendarEventButton
                key={event.eventKey}
                event={event}
                account={accountOf(event)}
                timezone={timezone}
                form="compact"
                onSelect={onSelectEvent}
              />
            ))}
          </div>
        </div>
      ))}
    </section>
  )
}
