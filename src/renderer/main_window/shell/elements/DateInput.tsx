/*
 * Combines a native date input with a calendar in a popover. The input is uncontrolled: `onChange`
 * hears of typing only while the browser finds the content valid, and anything else stays in the
 * element. On blur, or when `value` changes, `showDate` brings the element back in line with
 * `value`. A day chosen in the calendar is reported through the popover's `close`.
 */
import { CalendarDays } from 'lucide-react'
import { type ComponentProps, type KeyboardEvent, useEffect, useRef } from 'react'
import styles from './DateInput.module.css'
import { IconButton } from './IconButton.tsx'
import { joinClasses } from './joinClasses.ts'
import { loadLate } from './loadLate.tsx'
import { Popover } from './Popover.tsx'

const MonthCalendar = loadLate(async () => (await import('./MonthCalendar.tsx')).MonthCalendar)

export interface DateInputProps
  extends Omit<ComponentProps<'input'>, 'onChange' | 'ref' | 'type' | 'value'> {
  /** As "2030-05-01"; empty for none. */
  value: string
  onChange: (date: string) => void
}

/** A date to type or to choose from a month. What is half typed stays in the field, and is no date. */
export function DateInput({ value, onChange, className, disabled, ...input }: DateInputProps) {
  const field = useRef<HTMLInputElement>(null)
  const button = useRef<HTMLDivElement>(null)
  const showDate = () => {
    // A half-typed date reads as "", which equals an empty `value`; only `badInput` then tells
    // that something is left to wipe.
    if (field.current!.value !== value || field.current!.validity.badInput)
      field.current!.value = value
  }
  useEffect(showDate, [value])
  const openCalendar = (event: KeyboardEvent) => {
    // Arrows without Alt keep their use in the input, which is to step the day, month or year.
    const opens = event.key === ' ' || event.key === 'F4' || (event.altKey && isUpOrDown(event.key))
    if (!opens) return
    // The browser would open its own.
    event.preventDefault()
    // The popover keeps its open state to itself, so its button is pressed instead. It is the
    // first one in this `div`.
    button.current!.querySelector('button')!.click()
  }
  return (
    <div ref={button} className={styles.date}>
      <input
        // While a year is typed, it is first one of antiquity.
        min="1900-01-01"
        max="2999-12-31"
        {...input}
        ref={field}
        type="date"
        className={joinClasses(styles.field, className)}
        disabled={disabled}
        defaultValue={value}
        onChange={({ target }) => target.validity.valid && onChange(target.value)}
        onBlur={showDate}
        onKeyDown={openCalendar}
      />
      <Popover
        label="Choose a date"
        renderButton={(popover) => (
          <IconButton
            {...popover}
            small
            label="Choose a date"
            icon={<CalendarDays size={16} />}
            className={styles.open}
            disabled={disabled}
          />
        )}
      >
        {(close) => (
          <MonthCalendar value={value} onChoose={(date) => close(() => onChange(date))} />
        )}
      </Popover>
    </div>
  )
}

const isUpOrDown = (key: string) => key === 'ArrowDown' || key === 'ArrowUp'
