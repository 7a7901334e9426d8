import type { ComponentProps, ReactNode } from 'react'
import styles from './IconButton.module.css'
import { joinClasses } from './joinClasses.ts'

interface Props extends Omit<ComponentProps<'button'>, 'children'> {
  /** What it does: read out, and shown while the pointer rests on it. */
  label: string
  icon: ReactNode
  small?: boolean
}

export function IconButton({ label, icon, small = false, className, ...button }: Props) {
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      {...button}
      className={joinClasses(styles.button, small && styles.small, className)}
    >
      {icon}
    </button>
  )
}
