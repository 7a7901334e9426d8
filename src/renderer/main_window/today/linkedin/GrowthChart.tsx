/*
 * Draws the impressions of one post as a line with a dot for each observation, placed by time
 * across and by value upward from zero. The caller has to pass at least one observation, in order
 * of time, each with an impressions figure, because the first, the last and the figures are read
 * without a check.
 */
import type { PulseObservation } from '../../../../shared/records/contentPulse.ts'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import styles from './charts.module.css'

/**
 * Edges of the plot inside the 800 by 220 view box. SVG counts y downward, so bottom is the larger
 * number.
 */
const [left, right, top, bottom] = [45, 790, 20, 190]

/** How a post's impressions grew, as often as they were looked at; the oldest observation first. */
export function GrowthChart({ observations }: { observations: PulseObservation[] }) {
  const format = useTimeFormat()
  const times = observations.map(({ observedAt }) => Date.parse(observedAt))
  const values = observations.map(({ impressions }) => impressions!.value)
  const most = Math.max(1, ...values)
  // A single observation has no span; the floor of 1 avoids dividing by zero and puts its dot at
  // the left edge.
  const span = Math.max(1, times.at(-1)! - times[0]!)
  // With values of 50 and 200, the first lies at 190 − 0.25 × 170 = 147.5 and the second at the
  // top, 20.
  const points = observations.map(({ operationId }, index) => ({
    id: operationId,
    x: left + ((times[index]! - times[0]!) / span) * (right - left),
    y: bottom - (values[index]! / most) * (bottom - top),
  }))
  return (
    <section aria-label="Impression history" className={styles.growth}>
      <h3>Observed impressions</h3>
      <svg
        className={styles.chart}
        viewBox="0 0 800 220"
        role="img"
        aria-label="Observed cumulative impressions over time. Exact observations are in the table below."
      >
        <line className={styles.grid} x1={left} x2={right} y1={bottom} y2={bottom} />
        <text x={left - 10} y={bottom} textAnchor="end">
          0
        </text>
        <text x={left - 10} y={top} textAnchor="end">
          {most.toLocaleString()}
        </text>
        <polyline
          className={styles.line}
          points={points.map(({ x, y }) => `${x},${y}`).join(' ')}
        />
        {points.map(({ id, x, y }) => (
          <circle key={id} className={styles.point} cx={x} cy={y} r={4} />
        ))}
      </svg>
      <p className={styles.ends}>
        <time>{format(observations[0]!.observedAt, 'dateTime')}</time>
        <span>Recorded observations only; lines connect samples.</span>
        <time>{format(observations.at(-1)!.observedAt, 'dateTime')}</time>
      </p>
    </section>
  )
}
