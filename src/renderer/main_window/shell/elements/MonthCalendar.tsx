/*
 * Draws a calendar of one month with buttons to step through the months. Dates come in and go out
 * as text, and are calendar dates without a time or zone in between.
 */
import { parseDate } from '@internationalized/date'
import { ChevronLeft, ChevronRight } from 'lucide-react'
import {
  Button,
  Calendar,
  CalendarCell,
  CalendarGrid,
  CalendarGridBody,
  CalendarGridHeader,
  CalendarHeaderCell,
  Heading,
} from 'react-aria-components'
import styles from './MonthCalendar.module.css'

interface Props {
  /** As "2030-05-01"; empty for none. */
  value: string
  onChoose: (date: string) => void
}

/** One month, from which a day is chosen. */
export function MonthCalendar({ value, onChoose }: Props) {
  // `value` only seeds the calendar, so a later change of it doesn't move the selection. An empty
  // one becomes null, since `parseDate` throws on it; "2030-05-01" is parsed, and choosing the
  // next day reports "2030-05-02".
  return (
    <Calendar
      aria-label="Date"
      autoFocus
      className={styles.calendar}
      defaultValue={value ? parseDate(value) : null}
      onChange={(date) => onChoose(date.toString())}
    >
      <div className={styles.head}>
        <Heading className={styles.month} />
        <Button slot="previous" className={styles.step}>
          <ChevronLeft size={16} aria-hidden />
        </Button>
        <Button slot="next" className={styles.step}>
          <ChevronRight size={16} aria-hidden />
        </Button>
      </div>
      <CalendarGrid weekdayStyle="short">
        <CalendarGridHeader>
          {(day) => <CalendarHeaderCell className={styles.weekday}>{day}</CalendarHeaderCell>}
        </CalendarGridHeader>
        <CalendarGridBody>
          {(date) => <CalendarCell date={date} className={styles.day} />}
        </CalendarGridBody>
      </CalendarGrid>
    </Calendar>
  )
}
