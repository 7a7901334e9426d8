/*
 * Draws one or more days as columns beside a scale of 24 hours. All-day events go into the head
 * above the pane that scrolls, and layoutDayColumn gives the timed ones their place in the
 * columns, so that no event stands in both. It counts in minutes of the day, which become
 * percentages of a column's height, while columns that overlap become percentages of its width.
 * The line of the current time uses the same scale and follows the shared clock.
 */
import type { CSSProperties } from 'react'
import { ScrollArea } from '../../shell/elements/ScrollArea.tsx'
import { formatTime } from '../../shell/helpers/formatTime.ts'
import { useSharedNow } from '../../shell/helpers/useSharedNow.ts'
import type { CalendarDays } from './CalendarDays.ts'
import { CalendarEventButton } from './CalendarEventButton.tsx'
import { localDateOf } from './eventDates.ts'
import styles from './HourGrid.module.css'
import { layoutDayColumn, minuteOnDate, minutesOfDay } from './layoutDayColumn.ts'
import { useKeptScroll } from './useKeptScroll.ts'

/**
 * The labels run from "00:00" to "23:00"; each is its own React key, so they must stay distinct.
 */
const hours = Array.from({ length: 24 }, (_, hour) => `${String(hour).padStart(2, '0')}:00`)
/** The working day comes first into sight, from the upper edge of "08:00". */
const firstScroll = 500
/**
 * In minutes, held against the height an event is drawn with: one of 5 minutes counts as the 20 it
 * is stretched to and is short, while one of exactly 35 is full.
 */
const shortMinutes = 35
/** In pixels, as the style has it. */
const hourHeight = 64

/** So many lines of the title leave room for that of the time. */
const titleLines = (minutes: number) => {
  // An hour gives (64 - 8) / 16 = 3.5, so 3 whole lines. If the hour's height changes in the
  // style, hourHeight must change with it, or titles are cut too early or too late.
  const lines = Math.floor(((minutes / 60) * hourHeight - 8) / 16)
  // One line goes to the time, so an hour leaves 2 for the title. At 20 minutes the difference is
  // -1, and the title still gets 1.
  return Math.max(1, lines - 1)
}

/**
 * A start at 09:00 is 540 of 1440 minutes, so "37.5%"; column 1 of 2 begins at "50%".
 */
const share = (part: number, whole: number) => `${(part / whole) * 100}%`

/** One day or a week, hour by hour. */
export function HourGrid({ scrollKey, ...calendar }: CalendarDays & { scrollKey: string }) {
  const { today, timezone, days, accountOf, onSelectEvent, onSelectDay } = calendar
  // The hook reads this ref without a null check once the layout is there, so the ScrollArea must
  // be rendered every time.
  const pane = useKeptScroll(scrollKey, firstScroll)
  const event = { timezone, onSelect: onSelectEvent }
  return (
    <div className={styles.sheet} style={{ '--days': days.length } as CSSProperties}>
      <div className={styles.head}>
        <div className={styles.row}>
          <span />
          {days.map(({ date }) => (
            <button
              key={date}
              type="button"
              title={formatTime(date, 'longWeekdayDate')}
              aria-current={date === today ? 'date' : undefined}
              className={styles.date}
              onClick={() => onSelectDay(date)}
            >
              {formatTime(date, 'weekday')} <span>{Number(date.slice(8))}</span>
            </button>
          ))}
        </div>
        <div className={styles.row}>
          <span className={styles.label}>All day</span>
          {days.map(({ date, events }) => (
            <div key={date} className={styles.allDay}>
              {events
                .filter(({ allDay }) => allDay)
                .map((each) => (
                  <CalendarEventButton
                    key={each.eventKey}
                    {...event}
                    event={each}
                    account={accountOf(each)}
                    form="compact"
                  />
                ))}
            </div>
          ))}
        </div>
      </div>
      <ScrollArea ref={pane} className={styles.hours} aria-label="Hours" role="region">
        <div className={styles.day}>
          <div className={styles.labels}>
            {hours.map((label, hour) => (
              <span key={label} style={{ top: share(hour, 24) }}>
                {label}
              </span>
            ))}
          </div>
          {days.map(({ date, events }) => (
            // biome-ignore lint/a11y/useSemanticElements: a fieldset is for what is filled in.
            <div
              key={date}
              role="group"
              aria-label={formatTime(date, 'longWeekdayDate')}
              className={styles.column}
              data-today={date === today || undefined}
            >
              {layoutDayColumn(events, date, timezone).map(
                ({ event: each, top, bottom, column, columns }) => (
                  <CalendarEventButton
                    key={each.eventKey}
                    {...event}
                    event={each}
                    account={accountOf(each)}
                    form={bottom - top < shortMinutes ? 'short' : 'full'}
                    className={styles.placed}
                    style={{
                      top: share(top, minutesOfDay),
                      height: share(bottom - top, minutesOfDay),
                      left: share(column, columns),
                      width: share(1, columns),
                      '--columns': columns,
                      '--lines': titleLines(bottom - top),
                    }}
                  />
                ),
              )}
              <CurrentTime date={date} timezone={timezone} />
            </div>
          ))}
        </div>
      </ScrollArea>
    </div>
  )
}

/** A line across the day that it is. */
function CurrentTime({ date, timezone }: { date: string; timezone: string }) {
  const now = useSharedNow()
  // Only the column of the present date in the calendar's time zone goes on; elsewhere
  // minuteOnDate would give an edge of the day, 0 or 1440.
  if (localDateOf(now, timezone) !== date) return null
  // Seconds come as a fraction: 14:05:30 is 845.5 and becomes 845, so that line and label agree on
  // the whole minute.
  const minute = Math.floor(minuteOnDate(new Date(now).toISOString(), date, timezone))
  const clock = `${Math.floor(minute / 60)}:${String(minute % 60).padStart(2, '0')}`
  return (
    <div
      role="img"
      aria-label={`Current time ${clock}`}
      className={styles.now}
      style={{ top: share(minute, minutesOfDay) }}
    />
  )
}
