/*
 * A button with an icon, which a spinner replaces while `busy`. `type` stands before the caller's
 * props, so a form can still ask for "submit".
 */
import { LoaderCircle } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import styles from './Button.module.css'
import { joinClasses } from './joinClasses.ts'
import { useFocusKeeping } from './useFocusKeeping.ts'

interface Props extends ComponentProps<'button'> {
  kind?: 'primary' | 'plain' | 'quiet' | 'danger'
  icon?: ReactNode
  /** Shows that its work runs; the caller decides whether it can be pressed meanwhile. */
  busy?: boolean
  small?: boolean
}

export function Button({
  kind = 'plain',
  icon,
  busy = false,
  small = false,
  disabled,
  className,
  children,
  ...button
}: Props) {
  // `disabled` is taken out of the other props and reaches the element only as this hook
  // translates it. Its result is spread after the caller's props and wins over them.
  const focusKeeping = useFocusKeeping(disabled)
  return (
    <button
      type="button"
      {...button}
      {...focusKeeping}
      aria-busy={busy || undefined}
      className={joinClasses(styles.button, styles[kind], small && styles.small, className)}
    >
      {busy ? <LoaderCircle className={styles.turning} size={16} aria-hidden /> : icon}
      {children}
    </button>
  )
}
