/*
 * Shows the time-returned value for a period that the user picks in tabs. The period is the page's
 * only state of its own: it goes into `useValueMetric`, and what comes back decides between the
 * details, a loading text and an empty state that offers another try.
 */
import { Sun, Timer } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { ValuePeriod } from '../../../../shared/records/valueMetrics.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { EmptyState } from '../../shell/elements/EmptyState.tsx'
import { LoadingPanel } from '../../shell/elements/LoadingPanel.tsx'
import { PageFrame } from '../../shell/elements/PageFrame.tsx'
import { TabPanel, Tabs } from '../../shell/elements/Tabs.tsx'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import { TimeReturnedDetails } from './TimeReturnedDetails.tsx'
import styles from './TimeReturnedPage.module.css'
import { useValueMetric } from './useValueMetric.ts'

/**
 * Each id goes unchanged into the metric query and into the key of its reading, so it must be a
 * ValuePeriod. Only the labels can be reworded freely.
 */
const ValuePeriodOptions: readonly { id: ValuePeriod; label: string }[] = [
  { id: 'this-week', label: 'This week' },
  { id: 'last-30-days', label: 'Last 30 days' },
  { id: 'this-year', label: 'This year' },
  { id: 'all-time', label: 'All time' },
]

/** How much time Tavrin has given back, and how that is estimated. */
export function TimeReturnedPage() {
  const navigate = useNavigate()
  const [period, setPeriod] = useState<ValuePeriod>('this-week')
  // A snapshot wins over a failure: as long as one is held, the details stay. The last branch is
  // reached only with neither a snapshot nor loading, which means that a failure is known.
  const { snapshot, failure, refresh, isLoading } = useValueMetric('time-returned', period)
  return (
    <PageFrame
      title="Time returned"
      actions={
        <Button icon={<Sun size={16} aria-hidden />} onClick={() => navigate(AppRoutes.today)}>
          Today
        </Button>
      }
    >
      <Tabs
        name="period"
        label="Period"
        tabs={ValuePeriodOptions}
        chosen={period}
        onChoose={setPeriod}
        className={styles.periods}
      />
      <TabPanel name="period" chosen={period}>
        {snapshot ? (
          <TimeReturnedDetails snapshot={snapshot} />
        ) : isLoading ? (
          <LoadingPanel>Calculating…</LoadingPanel>
        ) : (
          <div role="status">
            <EmptyState
              icon={<Timer size={24} strokeWidth={1.5} />}
              title="Time returned is unavailable"
              text={failure ?? undefined}
              actionLabel="Try again"
              onAction={refresh}
            />
          </div>
        )}
      </TabPanel>
    </PageFrame>
  )
}
