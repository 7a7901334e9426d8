/*
 * Lays out one ready snapshot as totals, a table of activities, weekly bars and the rates behind
 * the estimate. Nothing is loaded here, so the caller must hold a snapshot before it renders this.
 * The parts share the same props and send their minutes through `formatMinutes`, which keeps the
 * rounding alike across the page.
 */
import { PanelHeading } from '../../shell/elements/PanelHeading.tsx'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import styles from './TimeReturnedPage.module.css'
import type { ValueSnapshot } from './useValueMetric.ts'
import { ValueWeeklyBars } from './ValueCharts.tsx'
import { formatMinutes, workingDaysText } from './valueTexts.ts'

interface Props {
  snapshot: ValueSnapshot
}

export function TimeReturnedDetails({ snapshot }: Props) {
  // The rates come from the methodology and not from the breakdown, so they are listed even when
  // the chosen period has no activities.
  const { methodology } = snapshot
  return (
    <div className={styles.details}>
      <Totals snapshot={snapshot} />
      <section>
        <PanelHeading eyebrow="By activity" title="Where the time came from" />
        <Activities snapshot={snapshot} />
      </section>
      <section>
        <PanelHeading eyebrow="Twelve weeks" title="Weekly trend" />
        <ValueWeeklyBars snapshot={snapshot} />
      </section>
      <section>
        <PanelHeading eyebrow="Methodology" title="Measured outcome rates" />
        <p>{methodology.statement}</p>
        <p className={styles.quiet}>Active rate card: {methodology.rateCardVersions.join(', ')}</p>
        <ul className={styles.rates}>
          {methodology.rates.map(({ activityId, label, minutesPerUnit }) => (
            <li key={activityId}>
              <span>{label}</span> <span>{formatMinutes(minutesPerUnit)}</span>
            </li>
          ))}
        </ul>
      </section>
    </div>
  )
}

function Totals({ snapshot }: Props) {
  const format = useTimeFormat()
  const { selectedPeriodValue, lifetimeValue, trackingStartedAt } = snapshot
  // Without a start of tracking the line reads "Tracking since unavailable" and the formatter
  // isn't called.
  const since = trackingStartedAt ? format(trackingStartedAt, 'date') : 'unavailable'
  // `|| undefined` turns false into undefined, so React leaves `data-zero` out. A plain false
  // would be written as the text "false", and a style that asks only whether the attribute is
  // there would match it.
  return (
    <section aria-label="Totals">
      <dl className={styles.totals}>
        <div data-zero={selectedPeriodValue === 0 || undefined}>
          <dt>Selected period</dt>
          <dd>{formatMinutes(selectedPeriodValue)}</dd>
          <dd>{workingDaysText(selectedPeriodValue)}</dd>
        </div>
        <div data-zero={lifetimeValue === 0 || undefined}>
          <dt>All time</dt>
          <dd>{formatMinutes(lifetimeValue)}</dd>
          <dd>Tracking since {since}</dd>
        </div>
      </dl>
      <p className={styles.quiet}>Estimated. Your pace may differ.</p>
    </section>
  )
}

/**
 * Cells are rounded one by one, so a row need not multiply out: a rate of 1.4 reads "1m each",
 * while 4.2 credited minutes for three outcomes read "4m". The row for an empty breakdown spans
 * four columns and has to follow the number of headings.
 */
function Activities({ snapshot: { breakdown } }: Props) {
  return (
    <table className={styles.activities}>
      <thead>
        <tr>
          <th scope="col">Activity</th>
          <th scope="col">Count</th>
          <th scope="col">Rate</th>
          <th scope="col">Returned</th>
        </tr>
      </thead>
      <tbody>
        {breakdown.map(({ activityId, label, quantity, minutesPerUnit, creditedValue }) => (
          <tr key={activityId}>
            <th scope="row">{label}</th>
            <td>{quantity.toLocaleString()}</td>
            <td>{formatMinutes(minutesPerUnit)} each</td>
            <td>{formatMinutes(creditedValue)}</td>
          </tr>
        ))}
        {breakdown.length === 0 && (
          <tr>
            <td colSpan={4}>No credited outcomes in this period.</td>
          </tr>
        )}
      </tbody>
    </table>
  )
}
