/*
 * Turns a panel's configuration into a figure: metric and period choose what `useValueMetric`
 * reads, and the presentation chooses the component that draws it. Until there is a snapshot, only
 * a status text shows. After that, a failed reading leaves the known figures in place and adds a
 * note below them.
 */
import { Timer } from 'lucide-react'
import type { ValueMetricPanelConfig } from '../../../../shared/records/dashboard.ts'
import type { ValuePresentation } from '../../../../shared/records/valueMetrics.ts'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import { EmptyPanel } from '../panel/EmptyPanel.tsx'
import { useReportPanelEmpty } from '../panel/PanelFrameContext.ts'
import { useValueMetric, type ValueSnapshot } from './useValueMetric.ts'
import { ValueBreakdownBars, ValueSparkline } from './ValueCharts.tsx'
import styles from './ValueMetricPanel.module.css'
import { formatMinutes, hasWorkingDay, workingDaysText } from './valueTexts.ts'

interface Props {
  configuration: ValueMetricPanelConfig
  navigate: (path: string) => void
}

/** What a value comes to, in the way that the user chose; a press leads to the details. */
export function ValueMetricPanel({ configuration, navigate }: Props) {
  const { metricId, period, presentation } = configuration
  const { snapshot, failure, isLoading } = useValueMetric(metricId, period)
  // Stands before the early return because hooks must run in the same order on every render.
  // Without a snapshot the comparison is `undefined === 0`, which is false, so loading and failing
  // are not reported as empty.
  useReportPanelEmpty(snapshot?.lifetimeValue === 0)
  if (!snapshot) {
    return (
      <EmptyPanel icon={Timer}>
        <span role="status">{isLoading ? 'Calculating…' : 'Time returned is unavailable.'}</span>
      </EmptyPanel>
    )
  }
  // The empty text below goes by the lifetime value and not by the period: a quiet week after
  // earlier outcomes still gets its chosen presentation. The button has no content, so
  // `aria-label` is its only name.
  const Presentation = presentations[presentation]
  return (
    <div className={styles.panel}>
      {/* Over the figures, so that all of them can be pressed and still be read one by one. */}
      <button
        type="button"
        className={styles.way}
        aria-label={`Open ${snapshot.metric.label} details`}
        onClick={() => navigate(AppRoutes.timeReturned)}
      />
      {snapshot.lifetimeValue === 0 ? (
        <EmptyPanel icon={Timer} note="Time returned will appear as work gets done.">
          No completed outcomes yet
        </EmptyPanel>
      ) : (
        <Presentation snapshot={snapshot} />
      )}
      {failure && <small>Showing saved estimate</small>}
    </div>
  )
}

/**
 * The Record type demands an entry for each ValuePresentation, so a new one doesn't compile until
 * it has a component here. The constant may stand below the panel because it is read only on
 * render, after the module has run.
 */
const presentations: Record<ValuePresentation, typeof ValueSummaryBar> = {
  summary: ValueSummaryBar,
  breakdown: ValueBreakdownBars,
  trend: ValueTrendSummary,
}

/**
 * Shows lifetime and this week whatever period is configured. Working days replace "All time" from
 * 480 minutes on: 500 reads "8h 20m" over "1 working day", while 300 reads "5h" over "All time".
 */
function ValueSummaryBar({ snapshot }: { snapshot: ValueSnapshot }) {
  const { lifetimeValue, thisWeekValue } = snapshot
  return (
    <>
      <span className={styles.figures}>
        <span>
          <strong>{formatMinutes(lifetimeValue)}</strong>
          <span>{hasWorkingDay(lifetimeValue) ? workingDaysText(lifetimeValue) : 'All time'}</span>
        </span>
        <span>
          <strong>{formatMinutes(thisWeekValue)}</strong>
          <span>This week</span>
        </span>
        <ValueSparkline snapshot={snapshot} />
      </span>
      <small>Estimated. Your pace may differ.</small>
    </>
  )
}

/**
 * The figure follows the configured period, but the line beside it is drawn from the weekly
 * series.
 */
function ValueTrendSummary({ snapshot }: { snapshot: ValueSnapshot }) {
  return (
    <span className={styles.figures}>
      <span>
        <strong>{formatMinutes(snapshot.selectedPeriodValue)}</strong>
        <span>in the selected period</span>
      </span>
      <ValueSparkline snapshot={snapshot} />
    </span>
  )
}
