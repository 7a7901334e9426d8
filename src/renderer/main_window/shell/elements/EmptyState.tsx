import { ArrowRight } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from './Button.tsx'
import styles from './EmptyState.module.css'

interface Props {
  icon?: ReactNode
  title: string
  text?: string
  actionLabel?: string
  onAction?: () => void
}

/** Says why there is nothing here, and what could be done about it. */
export function EmptyState({ icon, title, text, actionLabel, onAction }: Props) {
  return (
    <div className={styles.empty}>
      {icon && <div className={styles.icon}>{icon}</div>}
      <h2>{title}</h2>
      {text && <p>{text}</p>}
      {actionLabel && onAction && (
        <Button kind="quiet" className={styles.action} onClick={onAction}>
          {actionLabel}
          <ArrowRight size={16} aria-hidden />
        </Button>
      )}
    </div>
  )
}
