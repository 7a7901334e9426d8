/*
 * Carries the usage report to the views and works out the few values and texts they share.
 * `useProviderUsage` throws when there is no context value above it, so its callers have to stand
 * below the provider.
 */
import { createContext, use } from 'react'
import type { UsageReport } from '../../../../../shared/records/runtimeStatus.ts'
import { useTimeFormat } from '../../state/useTimeFormat.ts'
import { percentage, primaryWindows, resetTime } from './usageTexts.ts'

interface ProviderUsage {
  /** The last report; it stays when a later one can't be had. */
  usage: UsageReport | null
  refreshing: boolean
  loadError: string | null
  openDetails: () => void
}

export const ProviderUsageContext = createContext<ProviderUsage | null>(null)

/** How much of the AI's allowance is used, as the views beside the user's work show it. */
export function useProviderUsage() {
  const context = use(ProviderUsageContext)
  if (!context) throw new Error('AI usage requires ProviderUsageProvider.')
  const format = useTimeFormat()
  const { usage, loadError } = context
  // At most two windows, and none while a load error stands: the older report is still in `usage`
  // then, but its numbers would pass for current ones.
  const windows = usage?.status === 'ready' && !loadError ? primaryWindows(usage).slice(0, 2) : []
  const week =
    windows.find(({ id }) => id === 'seven-day') ?? windows.find(({ label }) => /week/i.test(label))
  // The window with the id `seven-day` goes first, then one whose label contains "week" in any
  // case, such as "Weekly". Only the windows kept above are searched.
  const weeklyReset = week ? resetTime(week.resetsAt, format) : null

  const describe = () => {
    // Comes before the loading text because a first load that fails leaves `usage` null, and would
    // otherwise read as loading for good.
    if (loadError) return `AI usage unavailable. ${loadError}`
    if (!usage) return 'AI usage is loading'
    if (windows.length === 0)
      return usage.message ? `AI usage unavailable. ${usage.message}` : 'AI usage'
    const used = windows.map(({ label, utilization }) => `${label} ${percentage(utilization)} used`)
    const reset = weeklyReset ? ` Weekly usage resets ${weeklyReset}.` : ''
    return `AI usage: ${used.join(', ')}.${reset} Open details.`
  }
  return { ...context, primaryWindows: windows, weeklyReset, accessibleLabel: describe() }
}
