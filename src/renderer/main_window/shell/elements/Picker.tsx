import { ChevronDown } from 'lucide-react'
import { type KeyboardEvent, useRef } from 'react'
import { Field, type FieldTexts } from './Field.tsx'
import styles from './fields.module.css'
import { joinClasses } from './joinClasses.ts'
import { loadLate } from './loadLate.tsx'
import { usePopover } from './usePopover.ts'

export interface PickerOption<Value extends string = string> {
  value: Value
  label: string
}

interface Props<Value extends string> extends FieldTexts {
  options: readonly PickerOption<Value>[]
  value: Value
  disabled?: boolean
  onChange: (value: Value) => void
}

const load = () => import('./PickerList.tsx')
const PickerList = loadLate(async () => (await load()).PickerList)

/** A choice of many, of which only the present one is in sight. */
export function Picker<Value extends string>({
  options,
  value,
  disabled,
  onChange,
  ...texts
}: Props<Value>) {
  const { isOpen, place, button } = usePopover('listbox', load)
  const typeAhead = useTypeAhead(options, value, onChange)
  return (
    <>
      <Field {...texts}>
        {(control) => (
          <button
            type="button"
            role="combobox"
            {...control}
            {...button}
            aria-expanded={isOpen}
            aria-controls={place.id}
            className={joinClasses(control.className, styles.picker)}
            disabled={disabled}
            onKeyDown={(event) => {
              typeAhead(event)
              if (!event.defaultPrevented) button.onKeyDown(event)
            }}
          >
            <span>{options.find((option) => option.value === value)?.label}</span>
            <ChevronDown size={16} aria-hidden />
          </button>
        )}
      </Field>
      {isOpen && (
        <PickerList
          place={place}
          label={texts.label}
          options={options}
          value={value}
          onChange={(next) => onChange(next as Value)}
        />
      )}
    </>
  )
}

/** In milliseconds; whoever rests longer begins another word. */
const typingPause = 1000

/** Who knows what they want types its beginning, without opening the list. */
function useTypeAhead<Value extends string>(
  options: readonly PickerOption<Value>[],
  value: Value,
  onChange: (value: Value) => void,
) {
  const typed = useRef({ text: '', time: 0 })
  return (event: KeyboardEvent) => {
    const { key, timeStamp } = event
    const { text, time } = typed.current
    const next = timeStamp - time < typingPause ? text + key.toLowerCase() : key.toLowerCase()
    if (key.length > 1 || next === ' ' || event.ctrlKey || event.metaKey || event.altKey) return
    // A space within a word must not press the button.
    event.preventDefault()
    typed.current = { text: next, time: timeStamp }
    // The same letter again goes on to the next option that begins with it.
    const start = new Set(next).size === 1 ? next[0]! : next
    const present = options.findIndex((option) => option.value === value)
    const from = start.length === 1 ? present + 1 : present
    const found = [...options.slice(from), ...options.slice(0, from)].find(({ label }) =>
      label.toLowerCase().startsWith(start),
    )
    if (found) onChange(found.value)
  }
}
