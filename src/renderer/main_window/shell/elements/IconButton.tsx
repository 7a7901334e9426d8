/*
 * Draws a button that shows only an icon, with `label` as its accessible name and its tooltip.
 */
import type { ComponentProps, ReactNode } from 'react'
import styles from './IconButton.module.css'
import { joinClasses } from './joinClasses.ts'
import { useFocusKeeping } from './useFocusKeeping.ts'

interface Props extends Omit<ComponentProps<'button'>, 'children'> {
  /** What it does: read out, and shown while the pointer rests on it. */
  label: string
  icon: ReactNode
  small?: boolean
}

export function IconButton({ label, icon, small = false, disabled, className, ...button }: Props) {
  // `disabled` reaches the button only through what this hook returns, which is spread after the
  // caller's props and so wins over them.
  const focusKeeping = useFocusKeeping(disabled)
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      {...button}
      {...focusKeeping}
      className={joinClasses(styles.button, small && styles.small, className)}
    >
      {icon}
    </button>
  )
}
