/*
 * Draws a picker's options as a list box in a popover panel, with the present one selected.
 * Pressing an option closes the panel through `place.close`, which is given the call of
 * `onChange`. Long lists go through a virtualizer, which draws only the rows near the visible
 * part.
 */
import { ListBox, ListBoxItem, ListLayout, Virtualizer } from 'react-aria-components'
import { joinClasses } from './joinClasses.ts'
import type { PickerOption } from './Picker.tsx'
import styles from './Popover.module.css'
import { type PanelProps, PopoverPanel } from './PopoverPanel.tsx'

interface Props extends PanelProps {
  options: readonly PickerOption[]
  value: string
  onChange: (value: string) => void
}

/** From here on, drawing all of them would be felt: there are over 400 time zones. */
const many = 60

export function PickerList({ place, label, options, value, onChange }: Props) {
  // 60 options are still drawn in full, 61 are not.
  const areMany = options.length > many
  const list = (
    <ListBox
      id={place.id}
      aria-label={label}
      className={joinClasses(styles.list, areMany && styles.long)}
      autoFocus
      selectionMode="single"
      disallowEmptySelection
      selectedKeys={[value]}
    >
      {options.map((option) => (
        <ListBoxItem
          key={option.value}
          id={option.value}
          textValue={option.label}
          isDisabled={option.disabled}
          className={styles.item}
          // Also for the one that is chosen already, which then only closes the list.
          onPress={() => place.close(() => onChange(option.value))}
        >
          <span>{option.label}</span>
        </ListBoxItem>
      ))}
    </ListBox>
  )
  // Rows are placed by the fixed `rowHeight` and not measured, so the height that the styles give
  // an item has to agree with it.
  return (
    <PopoverPanel place={place} label={label} align="start" className={styles.picker}>
      {areMany ? (
        <Virtualizer layout={ListLayout} layoutOptions={{ rowHeight: 32, padding: 5 }}>
          {list}
        </Virtualizer>
      ) : (
        list
      )}
    </PopoverPanel>
  )
}
