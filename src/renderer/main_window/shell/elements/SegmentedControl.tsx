/*
 * Draws a choice as a group of radio buttons that are visually hidden inside their labels. The
 * caller holds the selection, and `onChange` asks for another one.
 */
import { type ReactNode, useId } from 'react'
import styles from './SegmentedControl.module.css'

interface Props<V extends string> {
  label: string
  options: readonly { value: V; label: string; icon?: ReactNode }[]
  value: V
  onChange: (value: V) => void
  disabled?: boolean
}

/** A choice of few, all in sight. */
export function SegmentedControl<V extends string>({
  label,
  options,
  value,
  onChange,
  disabled = false,
}: Props<V>) {
  // Radio buttons with the same name exclude each other, so each control needs a name of its own
  // to stay apart from others on the page.
  const name = useId()
  return (
    <fieldset className={styles.control} disabled={disabled}>
      <legend className="visuallyHidden">{label}</legend>
      {options.map((option) => (
        <label key={option.value} className={styles.option}>
          <input
            type="radio"
            className="visuallyHidden"
            name={name}
            checked={option.value === value}
            onChange={() => onChange(option.value)}
          />
          {option.icon}
          {option.label}
        </label>
      ))}
    </fieldset>
  )
}
