/*
 * Draws a message with an icon, and up to three controls after its text: the caller's own action,
 * a retry and a dismissal. `tone` chooses the icon, the style and how urgently it is read out.
 * Nothing is remembered here, so after `onClose` it is the caller who has to stop drawing it.
 */
import { CircleCheck, Info, TriangleAlert, X } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from './Button.tsx'
import { IconButton } from './IconButton.tsx'
import { joinClasses } from './joinClasses.ts'
import styles from './Notice.module.css'

interface Props {
  tone?: 'info' | 'good' | 'warning' | 'danger'
  title?: string
  /** A button that does something about it. */
  action?: ReactNode
  /** Offers to try again what failed. */
  onRetry?: () => void
  onClose?: () => void
  className?: string
  children?: ReactNode
}

/**
 * Needs an entry for each tone. The last two share an icon and differ in style and role.
 */
const icons = { info: Info, good: CircleCheck, warning: TriangleAlert, danger: TriangleAlert }

/** Something that the user should know, at the place that it is about. */
export function Notice(props: Props) {
  const { tone = 'info', title, action, onRetry, onClose, className, children } = props
  const Icon = icons[tone]
  // An alert interrupts a screen reader, while a status waits for a pause.
  return (
    <div
      role={tone === 'danger' ? 'alert' : 'status'}
      className={joinClasses(styles.notice, styles[tone], className)}
    >
      <Icon size={18} strokeWidth={1.75} aria-hidden />
      <div className={styles.text}>
        {title && <strong>{title}</strong>}
        {children && <div>{children}</div>}
      </div>
      {action}
      {onRetry && (
        <Button small onClick={onRetry}>
          Try again
        </Button>
      )}
      {onClose && <IconButton label="Dismiss" icon={<X size={16} />} small onClick={onClose} />}
    </div>
  )
}
