import styles from './EmptyState.module.css'
import { ProgressLine } from './ProgressLine.tsx'

/** Stands where something will be in a moment; short waits show nothing at all. */
export function LoadingPanel({ children }: { children: string }) {
  return (
    <div className={styles.loading} role="status">
      <p>{children}</p>
      <ProgressLine label={children} />
    </div>
  )
}
