import { ChevronDown } from 'lucide-react'
import { Field, type FieldTexts } from './Field.tsx'
import styles from './fields.module.css'
import { joinClasses } from './joinClasses.ts'
import { loadLate } from './loadLate.tsx'
import { usePopover } from './usePopover.ts'

export interface PickerOption<Value extends string = string> {
  value: Value
  label: string
  disabled?: boolean
}

interface Props<Value extends string> extends FieldTexts {
  options: readonly PickerOption<Value>[]
  value: Value
  disabled?: boolean
  /** Tells it from others with the same label to whoever doesn't see what it belongs to. */
  ariaLabel?: string
  onChange: (value: Value) => void
}

const PickerList = loadLate(async () => (await import('./PickerList.tsx')).PickerList)

/**
 * A choice of many, of which only the present one is in sight. Its list is searched by typing; while
 * it is closed no key changes anything, since each choice may be saved at once.
 */
export function Picker<Value extends string>({
  options,
  value,
  disabled,
  ariaLabel,
  onChange,
  ...texts
}: Props<Value>) {
  const { isOpen, place, button } = usePopover('listbox', PickerList.load)
  return (
    <>
      <Field {...texts}>
        {(control) => (
          <button
            type="button"
            role="combobox"
            {...control}
            {...button}
            aria-label={ariaLabel}
            aria-expanded={isOpen}
            className={joinClasses(control.className, styles.picker)}
            disabled={disabled}
          >
            <span>{options.find((option) => option.value === value)?.label}</span>
            <ChevronDown size={16} aria-hidden />
          </button>
        )}
      </Field>
      {isOpen && (
        <PickerList
          place={place}
          label={ariaLabel ?? texts.label}
          options={options}
          value={value}
          onChange={(next) => onChange(next as Value)}
        />
      )}
    </>
  )
}
