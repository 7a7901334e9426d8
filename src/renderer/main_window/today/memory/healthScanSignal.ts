import type { HealthReport } from '../../../../shared/records/memoryHealth.ts'

/** How much the last scan of the memory matters to the user. */
export function healthScanSignal(report: HealthReport | null) {
  if (report?.status === 'failed') return 'danger'
  if (report?.status !== 'completed') return 'neutral'
  const { certain, candidate, coverage } = report.counts
  return certain + candidate + coverage > 0 ? 'attention' : 'neutral'
}
