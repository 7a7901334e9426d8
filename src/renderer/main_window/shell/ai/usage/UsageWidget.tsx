/*
 * Draws the shared usage state as one large button, with a bar under each primary window whose
 * figure is known.
 */
import { useProviderUsage } from './ProviderUsageContext.ts'
import { UsageBar } from './UsageBar.tsx'
import styles from './usage.module.css'
import { percentage, shortLabel, usageSignal } from './usageTexts.ts'

/** The allowance on a dashboard: its two main windows, which open the details. */
export function UsageWidget() {
  // A window with a null utilization gets the dash but no bar, since an empty bar would look like
  // 0%. `weeklyReset` is shown only when there is one, independently of the windows.
  const { usage, refreshing, primaryWindows, weeklyReset, accessibleLabel, openDetails } =
    useProviderUsage()
  return (
    <button type="button" className={styles.widget} title={accessibleLabel} onClick={openDetails}>
      {weeklyReset && <small>Weekly resets {weeklyReset}</small>}
      {primaryWindows.map(({ id, label, utilization }) => (
        <span key={id} className={styles.metric} data-signal={usageSignal(utilization)}>
          <span>{shortLabel(label)}</span>
          <strong>{percentage(utilization)}</strong>
          {utilization !== null && <UsageBar utilization={utilization} />}
        </span>
      ))}
      {primaryWindows.length === 0 && (!usage && refreshing ? 'Loading…' : 'Usage unavailable')}
    </button>
  )
}
