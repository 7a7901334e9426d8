import type { ReactNode } from 'react'
import { joinClasses } from './joinClasses.ts'
import { loadLate } from './loadLate.tsx'
import styles from './Popover.module.css'
import { type PopoverButton, type PopoverPlace, usePopover } from './usePopover.ts'

interface Props {
  label: string
  /** Draws the button, which takes over what it is given. */
  renderButton: (button: PopoverButton) => ReactNode
  /** The edge of the button that the panel keeps to. */
  align?: 'start' | 'end'
  className?: string
  /** A function is told how to close the panel, and what to do once it is closed. */
  children: ReactNode | ((close: PopoverPlace['close']) => ReactNode)
}

const PopoverPanel = loadLate(async () => (await import('./PopoverPanel.tsx')).PopoverPanel)

/** A few controls that open at a button, and stay open while they are used. */
export function Popover({ renderButton, className, children, ...panel }: Props) {
  const { isOpen, place, button } = usePopover('dialog', PopoverPanel.load)
  return (
    <>
      {renderButton(button)}
      {isOpen && (
        <PopoverPanel place={place} className={joinClasses(styles.controls, className)} {...panel}>
          {typeof children === 'function' ? children(place.close) : children}
        </PopoverPanel>
      )}
    </>
  )
}
