import type { ReactNode } from 'react'
import { joinClasses } from './joinClasses.ts'
import { loadLate } from './loadLate.tsx'
import styles from './Popover.module.css'
import { type PopoverButton, usePopover } from './usePopover.ts'

interface Props {
  label: string
  /** Draws the button, which takes over what it is given. */
  renderButton: (button: PopoverButton) => ReactNode
  /** The edge of the button that the panel keeps to. */
  align?: 'start' | 'end'
  className?: string
  children: ReactNode
}

const load = () => import('./PopoverPanel.tsx')
const PopoverPanel = loadLate(async () => (await load()).PopoverPanel)

/** A few controls that open at a button, and stay open while they are used. */
export function Popover({ renderButton, className, ...panel }: Props) {
  const { isOpen, place, button } = usePopover('dialog', load)
  return (
    <>
      {renderButton(button)}
      {isOpen && (
        <PopoverPanel
          place={place}
          className={joinClasses(styles.controls, className)}
          {...panel}
        />
      )}
    </>
  )
}
