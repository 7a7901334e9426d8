import type { LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import styles from './EmptyPanel.module.css'

interface Props {
  icon: LucideIcon
  /** One line, which names the next step where there is one. */
  children: ReactNode
  /** A second, quieter line. */
  note?: ReactNode
  /** The button for the next step. */
  action?: ReactNode
}

/** Stands in a panel that has nothing to show. */
export function EmptyPanel({ icon: Icon, children, note, action }: Props) {
  return (
    <div className={styles.empty}>
      <Icon size={20} strokeWidth={1.5} aria-hidden />
      <div>
        <p className={styles.line}>{children}</p>
        {note && <p className={styles.note}>{note}</p>}
      </div>
      {action}
    </div>
  )
}
