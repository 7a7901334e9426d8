import styles from './ProgressLine.module.css'

/** How far something is, from 0 to 1; without a value it only shows that something happens. */
export function ProgressLine({ value, label }: { value?: number; label: string }) {
  return <progress className={styles.line} aria-label={label} value={value} max={1} />
}
