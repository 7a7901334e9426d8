import styles from './usage.module.css'

/** A share of an allowance, whose figure stands beside it. */
export function UsageBar({ utilization }: { utilization: number | null }) {
  return (
    <span className={styles.bar} aria-hidden>
      <span style={{ inlineSize: `${utilization ?? 0}%` }} />
    </span>
  )
}
