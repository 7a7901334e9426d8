import { Calendar, ChevronLeft, ChevronRight } from 'lucide-react'
import { Button } from '../../shell/elements/Button.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { formatTime } from '../../shell/helpers/formatTime.ts'
import styles from './DateNavigator.module.css'
import { shiftLocalDate } from './shiftLocalDate.ts'

interface Props {
  label: string
  today: string
  selectedDate: string
  /** The first and the last date that can be chosen. */
  first: string
  last: string
  onSelectDate: (date: string) => void
}

/** Leads from day to day, in the head of the page. */
export function DateNavigator({ label, today, selectedDate, first, last, onSelectDate }: Props) {
  return (
    <fieldset className={styles.navigator} aria-label={label}>
      {selectedDate !== today && (
        <Button kind="quiet" small aria-label="Back to today" onClick={() => onSelectDate(today)}>
          Today
        </Button>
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
