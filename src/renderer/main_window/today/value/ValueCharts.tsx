/*
 * Draws a snapshot as a line over its weeks, as bars for its leading activities, or as bars for
 * its weeks. The charts hold no state, and each scales to the largest value in its own data, so
 * sizes compare within a chart and not between charts. The figures are also there as text, since
 * the shapes say nothing to a screen reader.
 */
import type { ValueSnapshot } from './useValueMetric.ts'
import styles from './ValueCharts.module.css'
import { formatMinutes, sparklinePoints } from './valueTexts.ts'

interface Props {
  snapshot: ValueSnapshot
}

/** The last weeks in one line. */
export function ValueSparkline({ snapshot: { weeklySeries } }: Props) {
  // Without weeks the joined label would be empty, so "No weeks yet" stands in and the image keeps
  // a name.
  const weeks = weeklySeries.map(
    ({ weekStart, creditedValue }) => `${weekStart}: ${formatMinutes(creditedValue)}`,
  )
  return (
    <svg
      role="img"
      aria-label={weeks.join('; ') || 'No weeks yet'}
      viewBox="0 0 120 32"
      preserveAspectRatio="none"
      className={styles.sparkline}
    >
      <polyline points={sparklinePoints(weeklySeries.map((week) => week.creditedValue))} />
    </svg>
  )
}

const mostActivities = 4

/** The activities that brought the most. */
export function ValueBreakdownBars({ snapshot: { breakdown } }: Props) {
  if (breakdown.length === 0) return <p className={styles.quiet}>No credited outcomes yet.</p>
  // Nothing is sorted here: the breakdown has to arrive with the largest values first for these
  // rows to be the leading ones.
  const rows = breakdown.slice(0, mostActivities)
  // The floor of 1 prevents a division by zero when all values are 0, and keeps tiny values small:
  // a lone 0.5 gives a bar of 50%, not 100%.
  const largest = Math.max(1, ...breakdown.map(({ creditedValue }) => creditedValue))
  return (
    <ul className={styles.activities}>
      {rows.map(({ activityId, label, creditedValue }) => (
        <li key={activityId}>
          <span>{label}</span>
          <span className={styles.bar} aria-hidden>
            <span style={{ width: `${(creditedValue / largest) * 100}%` }} />
          </span>
          <span className={styles.value}>{formatMinutes(creditedValue)}</span>
        </li>
      ))}
    </ul>
  )
}

/** One bar for each week, and the same as a table for those who can't see them. */
export function ValueWeeklyBars({ snapshot: { weeklySeries } }: Props) {
  // With weeks of 30 and 120 minutes the bars are 25% and 100% high. A week of 0 still gets 2%, so
  // that its place stays visible, and `data-zero` lets the styles tell it from a small value.
  const largest = Math.max(1, ...weeklySeries.map(({ creditedValue }) => creditedValue))
  return (
    <div>
      <div className={styles.weeks} aria-hidden>
        {weeklySeries.map(({ weekStart, weekEnd, creditedValue }) => (
          <span
            key={weekStart}
            title={`${weekStart} to ${weekEnd}: ${formatMinutes(creditedValue)}`}
            data-zero={creditedValue === 0 || undefined}
            style={{ height: `${Math.max(2, (creditedValue / largest) * 100)}%` }}
          />
        ))}
      </div>
      <table className="visuallyHidden">
        <caption>Weekly time returned</caption>
        <thead>
          <tr>
            <th scope="col">Week</th>
            <th scope="col">Time returned</th>
          </tr>
        </thead>
        <tbody>
          {weeklySeries.map(({ weekStart, weekEnd, creditedValue }) => (
            <tr key={weekStart}>
              <th scope="row">
                {weekStart} to {weekEnd}
              </th>
              <td>{formatMinutes(creditedValue)}</td>
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  )
}
