import type { ReactNode } from 'react'
import styles from './Disclosure.module.css'

interface Props {
  title: string
  /** What the closed content says, in short. */
  summary?: string
  open?: boolean
  onOpenChange?: (open: boolean) => void
  children: ReactNode
}

/** Answers that most people leave as they are. */
export function Disclosure({ title, summary, open, onOpenChange, children }: Props) {
  return (
    <details
      className={styles.disclosure}
      open={open}
      onToggle={(event) => onOpenChange?.(event.currentTarget.open)}
    >
      <summary>
        {title}
        {summary && <span className={styles.summary}>{summary}</span>}
      </summary>
      <div className={styles.content}>{children}</div>
    </details>
  )
}
