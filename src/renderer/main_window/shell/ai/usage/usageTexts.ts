/*
 * Turns the raw figures of a usage report into the short texts and signals that the button, the
 * widget and the dialog share. The functions keep no state, and null stands for what the provider
 * did not tell.
 */
import type { ExtraUsage, UsageReport } from '../../../../../shared/records/runtimeStatus.ts'
import type { TimeFormat } from '../../state/useTimeFormat.ts'

export const primaryWindows = ({ windows }: UsageReport) => windows.filter(({ primary }) => primary)

/**
 * Rounds for display only: 79.5 reads "80%", while `usageSignal` still judges 79.5 and stays
 * neutral.
 */
export const percentage = (utilization: number | null) =>
  utilization === null ? '—' : `${Math.round(utilization)}%`

export const shortLabel = (label: string) => (label === '5 hours' ? '5h' : label)

/** Null when the provider does not say. */
export function resetTime(resetsAt: string | null, format: TimeFormat) {
  if (!resetsAt) return null
  const minute = 60_000
  // Rounds to the nearest minute, up or down: 08:29:40 becomes 08:30 and 08:29:20 becomes 08:29.
  const nearest = Math.round(Date.parse(resetsAt) / minute) * minute
  return format(new Date(nearest).toISOString(), 'weekdayTime')
}

/** From which point on the user should know of it. */
export function usageSignal(utilization: number | null) {
  if (utilization === null || utilization < 80) return 'neutral'
  return utilization < 100 ? 'attention' : 'danger'
}

export function extraUsageTexts({ enabled, currency, used, limit, utilization }: ExtraUsage) {
  // Known only when extra usage is on and both figures are there. Spending beyond the limit leaves
  // 0, not a negative amount: used 25 of 20 gives 0.
  const left = enabled && used !== null && limit !== null ? Math.max(0, limit - used) : null
  return {
    spent:
      used === null && limit === null
        ? null
        : `${amount(used, currency)} of ${amount(limit, currency)}`,
    details: [
      left !== null && `${amount(left, currency)} remaining this month`,
      utilization !== null && `${percentage(utilization)} used`,
    ]
      .filter(Boolean)
      .join(' · '),
  }
}

/**
 * A missing currency gives the bare number. A code that is not three letters makes
 * `toLocaleString` throw a RangeError, which leads to the fallback.
 */
function amount(value: number | null, currency: string | null) {
  if (value === null) return '—'
  if (!currency) return value.toLocaleString()
  const code = currency.toUpperCase()
  try {
    return value.toLocaleString(undefined, {
      style: 'currency',
      currency: code,
      maximumFractionDigits: 2,
    })
  } catch {
    // Some providers count in units of their own.
    return `${value.toLocaleString()} ${code}`
  }
}
