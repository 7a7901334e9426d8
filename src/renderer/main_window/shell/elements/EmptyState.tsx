import { ArrowRight } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from './Button.tsx'
import styles from './EmptyState.module.css'

interface Props {
  icon?: ReactNode
  /** "h1" where it stands for a whole page. */
  Heading?: 'h1' | 'h2'
  title: string
  text?: string
  actionLabel?: string
  onAction?: () => void
}

/** Says why there is nothing here, and what could be done about it. */
export function EmptyState(props: Props) {
  const { icon, Heading = 'h2', title, text, actionLabel, onAction } = props
  return (
    <div className={styles.empty}>
      {icon && <div className={styles.icon}>{icon}</div>}
      <Heading>{title}</Heading>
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
