/*
 * Draws the shared usage state as one button, with a short label and a rounded percentage for each
 * primary window.
 */
import { Gauge } from 'lucide-react'
import { useProviderUsage } from './ProviderUsageContext.ts'
import styles from './usage.module.css'
import { percentage, shortLabel, usageSignal } from './usageTexts.ts'

/** The allowance in a few figures, which open its details. */
export function UsageCompactButton() {
  // The loading text needs both a missing report and a running refresh. A report without primary
  // windows therefore reads as unavailable, even while it is being refreshed.
  const { usage, refreshing, primaryWindows, accessibleLabel, openDetails } = useProviderUsage()
  return (
    <button type="button" className={styles.compact} title={accessibleLabel} onClick={openDetails}>
      <Gauge size={14} aria-hidden />
      {primaryWindows.length > 0 && <span className="visuallyHidden">AI usage</span>}
      {primaryWindows.map(({ id, label, utilization }) => (
        <span key={id} data-signal={usageSignal(utilization)}>
          {shortLabel(label)} {percentage(utilization)}
        </span>
      ))}
      {primaryWindows.length === 0 &&
        (!usage && refreshing ? 'Loading usage…' : 'Usage unavailable')}
    </button>
  )
}
