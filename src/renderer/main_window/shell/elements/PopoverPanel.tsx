import { type ReactNode, use } from 'react'
import { Popover } from 'react-aria-components'
import { DialogElement } from './AppDialog.tsx'
import { joinClasses } from './joinClasses.ts'
import styles from './Popover.module.css'
import type { PopoverPlace } from './usePopover.ts'

export interface PanelProps {
  place: PopoverPlace
  /** Names the panel and what is in it. */
  label: string
}

interface Props extends PanelProps {
  /** Which of the button's edges the panel keeps to. */
  align?: 'start' | 'end'
  className?: string
  children: ReactNode
}

/** Opens below its button, or above it where there is more room. */
export function PopoverPanel({ place, label, align = 'end', className, children }: Props) {
  const dialog = use(DialogElement)
  return (
    <Popover
      isOpen
      aria-label={label}
      className={joinClasses(styles.panel, className)}
      triggerRef={place.buttonRef}
      placement={`bottom ${align}`}
      offset={4}
      containerPadding={8}
      // Without the application's own menu bar.
      boundaryElement={document.getElementById('root')!}
      // Everything outside an open dialog lies behind it.
      UNSTABLE_portalContainer={dialog?.current ?? document.body}
      onOpenChange={() => place.close()}
    >
      {children}
    </Popover>
  )
}
