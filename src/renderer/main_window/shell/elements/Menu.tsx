import type { ReactNode } from 'react'
import { loadLate } from './loadLate.tsx'
import { type PopoverButton, usePopover } from './usePopover.ts'

export interface MenuEntry {
  /** Tells it from others with the same label. */
  id?: string
  label: string
  /** A second line. */
  hint?: string
  icon?: ReactNode
  /** Takes something away. */
  danger?: boolean
  disabled?: boolean
  onChoose: () => void
}

interface Props {
  label: string
  items: MenuEntry[]
  /** Draws the button, which takes over what it is given. */
  renderButton: (button: PopoverButton) => ReactNode
  /** The edge of the button that the menu keeps to. */
  align?: 'start' | 'end'
}

const MenuList = loadLate(async () => (await import('./MenuList.tsx')).MenuList)

/** Actions that open at a button. */
export function Menu({ renderButton, ...list }: Props) {
  const { isOpen, place, button } = usePopover('menu', MenuList.load)
  return (
    <>
      {renderButton(button)}
      {isOpen && <MenuList place={place} {...list} />}
    </>
  )
}
