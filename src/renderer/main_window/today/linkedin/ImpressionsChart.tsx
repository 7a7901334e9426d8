/*
 * Draws the impressions of several posts as SVG bars on a linear scale that ends at the highest
 * figure. ImpressionsChart divides the width into equal slots and gives each Bar its place and its
 * share of the maximum. Bar turns the share into a height and acts as a button, whose press goes
 * back to the caller as a post id.
 */
import type { ImpressionComparison, PulseMetric } from '../../../../shared/records/contentPulse.ts'
import styles from './charts.module.css'
import { comparisonBasisText, formatPulseMetric, pulseBandKey } from './pulseTexts.ts'

interface ChartRow {
  postId: string
  label: string
  date: string
  /** Stands below the bar. */
  shortDate: string
  impressions: PulseMetric
  band: string
  comparison: ImpressionComparison
}

interface Props {
  rows: ChartRow[]
  onSelect: (postId: string) => void
}

const [left, right, top, bottom] = [65, 900, 20, 190]

/** A bar for each post, the oldest first. */
export function ImpressionsChart({ rows, onSelect }: Props) {
  // Posts without a figure count as 0 here, and the floor of 1 keeps the shares defined when no
  // post has impressions.
  const most = Math.max(1, ...rows.map(({ impressions }) => impressions?.value ?? 0))
  // Ten rows give slots of (900 − 65) / 10 = 83.5 units.
  const slot = (right - left) / Math.max(1, rows.length)
  return (
    // biome-ignore lint/a11y/useSemanticElements: a drawing holds no fields.
    <svg
      className={styles.chart}
      viewBox="0 0 900 225"
      role="group"
      aria-label="Cumulative post impressions, linear scale"
    >
      {[0, 0.5, 1].map((fraction) => {
        // Half the scale lies at 190 − 0.5 × 170 = 105, since y grows downward.
        const y = bottom - fraction * (bottom - top)
        return (
          <g key={fraction} aria-hidden>
            <line className={styles.grid} x1={left} x2={right} y1={y} y2={y} />
            <text x={left - 8} y={y + 4} textAnchor="end">
              {Math.round(most * fraction).toLocaleString()}
            </text>
          </g>
        )
      })}
      {rows.map((row, index) => (
        <Bar
          key={row.postId}
          row={row}
          x={left + index * slot}
          width={slot}
          share={row.impressions && row.impressions.value / most}
          onSelect={() => onSelect(row.postId)}
        />
      ))}
    </svg>
  )
}

interface BarProps {
  row: ChartRow
  x: number
  width: number
  /** Of the highest bar; null without a figure. */
  share: number | null
  onSelect: () => void
}

function Bar({ row, x, width, share, onSelect }: BarProps) {
  const { label, date, shortDate, band, comparison } = row
  const impressions = formatPulseMetric(row.impressions)
  const basis = comparison.basis && comparisonBasisText(comparison)
  // A missing figure draws no bar, while a measured 0 still gets a height of one unit, so the two
  // can be told apart. A quarter of the maximum gives 42.5.
  const height = share === null ? 0 : Math.max(1, share * (bottom - top))
  return (
    // biome-ignore lint/a11y/useSemanticElements: a drawing has no buttons of its own.
    <g
      role="button"
      tabIndex={0}
      className={styles.bar}
      data-band={pulseBandKey(band)}
      aria-label={`${date}: ${label}, ${impressions} impressions. ${band}.${basis ? ` ${basis}.` : ''} View history.`}
      onClick={onSelect}
      onKeyDown={(event) => {
        // An SVG group with the role of a button gets no key handling from the browser, so Enter
        // and Space are answered here. Other keys pass through, which keeps Tab working;
        // preventDefault stops Space from scrolling.
        if (event.key !== 'Enter' && event.key !== ' ') return
        event.preventDefault()
        onSelect()
      }}
    >
      <title>{`${label}: ${impressions} impressions · ${band}${basis ? ` · ${basis}` : ''}`}</title>
      <rect className={styles.target} x={x + 3} y={10} width={width - 6} height={185} rx={6} />
      <rect
        className={styles.band}
        x={x + width * 0.22}
        y={bottom - height}
        width={width * 0.56}
        height={height}
        rx={3}
      />
      <text x={x + width / 2} y={212} textAnchor="middle">
        {shortDate}
      </text>
    </g>
  )
}
