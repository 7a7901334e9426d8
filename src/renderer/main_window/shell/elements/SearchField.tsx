/*
 * Draws a controlled search input, whose text lives with the caller: typing and clearing both go
 * through `onChange`. The button that clears is there only while there is text.
 */
import { Search, X } from 'lucide-react'
import { type ComponentProps, useRef } from 'react'
import styles from './fields.module.css'
import { IconButton } from './IconButton.tsx'
import { joinClasses } from './joinClasses.ts'

interface Props extends Omit<ComponentProps<'input'>, 'onChange' | 'value' | 'type'> {
  label: string
  value: string
  onChange: (text: string) => void
}

/** A filter or search text, with a button that empties it. */
export function SearchField({ label, value, onChange, className, ...input }: Props) {
  const field = useRef<HTMLInputElement>(null)
  // Emptying the text takes away the button that was just pressed, and the focus with it; so the
  // focus moves to the input, where typing can go on.
  const clear = () => {
    onChange('')
    field.current?.focus()
  }
  return (
    <div className={joinClasses(styles.search, className)}>
      <Search size={16} aria-hidden />
      <input
        ref={field}
        autoComplete="off"
        spellCheck={false}
        {...input}
        type="search"
        aria-label={label}
        className={styles.control}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
      {value && (
        <IconButton
          label="Clear"
          icon={<X size={14} />}
          small
          className={styles.clear}
          onClick={clear}
        />
      )}
    </div>
  )
}
