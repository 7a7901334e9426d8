/*
 * Loads the report of a metric for a period and keeps it current. The workspace's timezone goes
 * along as the revision, and an event from the bridge marks the reading as changed. Only a ready
 * report becomes a snapshot; any other is thrown, so that its message can reach the caller as
 * `failure`.
 */
import { useEffect } from 'react'
import type { ValueMetricReport, ValuePeriod } from '../../../../shared/records/valueMetrics.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { readShared } from '../../shell/client/readShared.ts'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import { useWorkspaceTimezone } from '../../shell/state/workspaceTimezone.ts'

/** A report with its figures. */
export type ValueSnapshot = Extract<ValueMetricReport, { status: 'ready' }>

export const valueReading = (metricId: string, period: ValuePeriod) =>
  [`value ${metricId} ${period}`, () => loadValueMetricSnapshot(metricId, period)] as const

/** The figures of a value, as last known; `failure` says why there are no newer ones. */
export function useValueMetric(metricId: string, period: ValuePeriod) {
  // Days and weeks are those of the workspace.
  const revision = useWorkspaceTimezone()?.effectiveTimezone
  const { value, failure, changed, refresh } = useRefreshed(...valueReading(metricId, period), {
    stateIntervalMs: 60_000,
    revision,
  })
  useEffect(
    () =>
      BridgeClient.onValueMetricsChanged(({ metricIds }) => {
        // Events name the metrics they touch, so a change to another metric causes no new reading
        // here.
        if (metricIds.includes(metricId)) changed()
      }),
    [metricId, changed],
  )
  // Loading means that neither a value nor a failure is known; a new reading behind an old value
  // doesn't count.
  return { snapshot: value ?? null, failure, refresh, isLoading: !value && !failure }
}

async function loadValueMetricSnapshot(
  metricId: string,
  period: ValuePeriod,
): Promise<ValueSnapshot> {
  // The catch covers only the query, so the message of a report that isn't ready, thrown further
  // down, is not replaced by this one. The original error is kept as `cause`.
  const report = await readShared('value-metrics.query', { metricId, period }).catch((cause) => {
    throw new Error('The workspace metric store could not be read.', { cause })
  })
  if (report.status === 'ready') return report
  throw new Error(report.message)
}
