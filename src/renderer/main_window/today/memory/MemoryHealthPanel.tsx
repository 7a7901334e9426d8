/*
 * Shows the current health report as one line, with a signal for the styles beside it. A failed
 * read takes precedence over any report still known.
 */
import { useEffect } from 'react'
import type { HealthReport } from '../../../../shared/records/memoryHealth.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import { healthScanSignal } from './healthScanSignal.ts'
import styles from './MemoryHealthPanel.module.css'

/** What the last scan of the memory has found. */
export function MemoryHealthPanel() {
  // Before the first answer value is undefined; the default makes it null, which healthScanSignal
  // and scanLine both accept.
  const {
    value = null,
    failure,
    refresh,
  } = useRefreshed('memory-health-scan', BridgeClient.currentMemoryHealth)
  useEffect(
    () =>
      BridgeClient.onHealthProgress(({ phase }) => {
        // Only the end of a scan, however it ends, leads to a new read; progress on the way is
        // passed over.
        if (phase === 'completed' || phase === 'cancelled' || phase === 'failed') refresh()
      }),
    [refresh],
  )
  return (
    <p className={styles.line} data-signal={failure ? 'neutral' : healthScanSignal(value)}>
      {failure ? 'Scan unavailable' : scanLine(value)}
    </p>
  )
}

function scanLine(report: HealthReport | null) {
  switch (report?.status) {
    case 'failed':
      return 'Scan failed'
    case 'running':
      return 'Scanning…'
    case 'cancelled':
      return 'Scan cancelled'
    case 'completed': {
      // On a completed report, 'neutral' means that the three counts add up to 0. Counts of 0, 2
      // and 1 give 'attention', and the line then names all three, the zero included.
      if (healthScanSignal(report) === 'neutral') return 'No memory issues found'
      const { certain, candidate, coverage } = report.counts
      return [
        `${certain.toLocaleString()} confirmed issues`,
        `${candidate.toLocaleString()} to review`,
        `${coverage.toLocaleString()} suggested additions`,
      ].join(' · ')
    }
    default:
      return 'Not checked yet'
  }
}
