/*
 * Draws a menu's entries in a popover panel, with the focus on the first. A chosen entry's
 * `onChoose` is handed to `place.close` instead of being called here, so closing and acting stay
 * in one place.
 */
import { Menu, MenuItem } from 'react-aria-components'
import type { MenuEntry } from './Menu.tsx'
import styles from './Popover.module.css'
import { type PanelProps, PopoverPanel } from './PopoverPanel.tsx'

interface Props extends PanelProps {
  /**
   * Keyed by `id`, or else by `label`: two entries "Open" without ids would clash.
   */
  items: MenuEntry[]
  align?: 'start' | 'end'
}

export function MenuList({ place, label, items, align }: Props) {
  return (
    <PopoverPanel place={place} label={label} align={align}>
      <Menu id={place.id} aria-label={label} className={styles.list} autoFocus="first">
        {items.map((item) => (
          <MenuItem
            key={item.id ?? item.label}
            id={item.id ?? item.label}
            textValue={item.label}
            className={styles.item}
            data-danger={item.danger}
            isDisabled={item.disabled}
            onAction={() => place.close(item.onChoose)}
          >
            {item.icon}
            <span>
              {item.label}
              {item.hint && <small>{item.hint}</small>}
            </span>
          </MenuItem>
        ))}
      </Menu>
    </PopoverPanel>
  )
}
