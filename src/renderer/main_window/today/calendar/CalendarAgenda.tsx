/*
 * Lists the days of the calendar one below the other, each with a heading and its events in the
 * order given. A day without events keeps its heading and gets a line that says so. Clicks on an
 * event go back to the owner through onSelectEvent.
 */
import { ScrollArea } from '../../shell/elements/ScrollArea.tsx'
import { formatTime } from '../../shell/helpers/formatTime.ts'
import styles from './CalendarAgenda.module.css'
import type { CalendarDays } from './CalendarDays.ts'
import { CalendarEventButton } from './CalendarEventButton.tsx'
import { useKeptScroll } from './useKeptScroll.ts'

interface Props extends CalendarDays {
  /**
   * CalendarView ends this key in ":page", which sets it apart from the key that the hour grid
   * gets for the same range.
   */
  scrollKey: string
  /** Not all of the shown accounts were read for these dates. */
  isIncomplete: boolean
}

/** The same days as a list, where the page is too narrow for a sheet. */
export function CalendarAgenda(props: Props) {
  // The isIncomplete flag holds for the whole range: one missing account turns "No events" into
  // "Not refreshed" on each empty day. The onSelectDay callback is not taken, as the headings here
  // are not clickable.
  const { days, today, timezone, accountOf, onSelectEvent, scrollKey, isIncomplete } = props
  const pane = useKeptScroll(scrollKey)
  return (
    <ScrollArea ref={pane} role="region" aria-label="Calendar agenda" className={styles.agenda}>
      {days.map(({ date, events }) => (
        <section key={date}>
          <h3 aria-current={date === today ? 'date' : undefined}>
            {formatTime(date, 'longWeekday')}, {formatTime(date, 'day')}
          </h3>
          {events.length === 0 && <p>{isIncomplete ? 'Not refreshed' : 'No events'}</p>}
          {events.map((event) => (
            <CalendarEventButton
              key={event.eventKey}
              event={event}
              account={accountOf(event)}
              timezone={timezone}
              onSelect={onSelectEvent}
            />
          ))}
        </section>
      ))}
    </ScrollArea>
  )
}
