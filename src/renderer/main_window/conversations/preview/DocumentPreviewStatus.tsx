import type { ReactNode } from 'react'
import styles from './DocumentPreviewStatus.module.css'

interface Props {
  tone?: 'neutral' | 'error'
  children: ReactNode
}

/** Says why there is no document to see, yet or at all. */
export function DocumentPreviewStatus({ tone = 'neutral', children }: Props) {
  return (
    <p role="status" className={styles.status} data-tone={tone}>
      {children}
    </p>
  )
}
