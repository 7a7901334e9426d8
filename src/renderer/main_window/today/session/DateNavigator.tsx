/*
 * Draws the selected date between buttons for the day before and after, with a way back when it
 * isn't today. It keeps no date itself: a press only reports the wanted day, and the parent has to
 * pass it back as `selectedDate`. Dates are compared as strings, so they need a form that sorts by
 * time, such as 2027-01-02.
 */
import { Calendar, ChevronLeft, ChevronRight, Undo2 } from 'lucide-react'
import { shiftLocalDate } from '../../../../shared/shiftLocalDate.ts'
import { HeadButton } from '../../shell/elements/HeadButton.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { formatTime } from '../../shell/helpers/formatTime.ts'
import styles from './DateNavigator.module.css'

interface Props {
  label: string
  today: string
  selectedDate: string
  /** The first and the last date that can be chosen. */
  first: string
  /**
   * Both ends can be chosen. If the last is 2027-01-10, the next button still works on the 9th and
   * is disabled on the 10th.
   */
  last: string
  onSelectDate: (date: string) => void
}

/** Leads from day to day, in the head of the page. */
export function DateNavigator({ label, today, selectedDate, first, last, onSelectDate }: Props) {
  return (
    <fieldset className={styles.navigator} aria-label={label}>
      {selectedDate !== today && (
        <HeadButton
          label="Today"
          aria-label="Back to today"
          title="Back to today"
          icon={<Undo2 size={15} aria-hidden />}
          small
          onClick={() => onSelectDate(today)}
        />
      )}
      <IconButton
        label="Previous day"
        icon={<ChevronLeft size={16} />}
        small
        disabled={selectedDate <= first}
        onClick={() => onSelectDate(shiftLocalDate(selectedDate, -1))}
      />
      <span className={styles.date} aria-live="polite">
        <Calendar size={15} strokeWidth={1.75} aria-hidden />
        <span>{formatTime(selectedDate, 'weekdayDate')}</span>
      </span>
      <IconButton
        label="Next day"
        icon={<ChevronRight size={16} />}
        small
        disabled={selectedDate >= last}
        onClick={() => onSelectDate(shiftLocalDate(selectedDate, 1))}
      />
    </fieldset>
  )
}
