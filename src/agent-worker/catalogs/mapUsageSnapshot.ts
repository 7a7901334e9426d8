/*
 * Turns the agent's raw usage answer into the report for the settings. mapUsageSnapshot puts it
 * together from independent parts: status, windows, extra usage and attribution. Shares all pass
 * through percentage, which keeps them within 0 to 100, and figures that can't be read become
 * null. Only the attribution periods are checked against a schema here, so that a bad one can be
 * dropped by itself; readUsage checks the report as a whole.
 */
import { isRecordableInstant } from '../../shared/errors/latestTimestamp.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import {
  type ExtraUsage,
  type UsageAttribution,
  type UsageAttributionItem,
  type UsageReport,
  type UsageWindow,
  usageAttributionSchema,
} from '../../shared/records/runtimeStatus.ts'
import type { Query } from '../agentSdk.ts'
import { provider } from './askAgent.ts'

/**
 * Derived from the SDK method, so a change in its answer shows up as a type error here.
 */
type Snapshot = Awaited<
  ReturnType<Query['usage_EXPERIMENTAL_MAY_CHANGE_DO_NOT_RELY_ON_THIS_API_YET']>
>
type RateLimits = NonNullable<Snapshot['rate_limits']>
/** Agents of some versions also say in which fraction of the currency they count. */
type ProviderExtraUsage = NonNullable<RateLimits['extra_usage']> & { decimal_places?: unknown }
type Period = NonNullable<Snapshot['behaviors']>['day']
/**
 * The part that the fixed windows and the model-scoped ones have in common, so usedShare can serve
 * both.
 */
type Limit = { utilization: number | null; resets_at?: string | null }

/**
 * Each row holds the provider's field, the id in the report, the label and the scope. The order of
 * the rows is the order of the windows in the report, and the scope "account" also marks a window
 * as primary.
 */
const windows = [
  ['five_hour', 'five-hour', '5 hours', 'account'],
  ['seven_day', 'seven-day', 'Week', 'account'],
  ['seven_day_oauth_apps', 'seven-day-oauth-apps', 'OAuth apps this week', 'application'],
  ['seven_day_opus', 'seven-day-opus', 'Opus this week', 'model'],
  ['seven_day_sonnet', 'seven-day-sonnet', 'Sonnet this week', 'model'],
] as const

/**
 * A key that is missing here is still reported, under the label "Other activity".
 */
const behaviorLabels = new Map<string, string>([
  ['cache_miss', 'Cache misses'],
  ['long_context', 'Long contexts'],
  ['subagent_heavy', 'Subagent-heavy work'],
  ['high_parallel', 'Parallel sessions'],
  ['cron', 'Scheduled work'],
  ['always_on_context', 'Always-on context'],
])

/** The provider's answer as the report that the settings show. */
export function mapUsageSnapshot(answer: Snapshot): UsageReport {
  const { rate_limits: limits, subscription_type: plan, behaviors } = answer
  // The parts don't depend on the status: limits that come with an unsupported answer are still
  // mapped to windows. A plan of "max" is labelled "Claude Max".
  return {
    ...provider,
    ...availability(answer),
    subscriptionLabel: plan
      ? cutText(`Claude ${plan.charAt(0).toUpperCase()}${plan.slice(1)}`, 120)
      : null,
    windows: limits ? usageWindows(limits) : [],
    extraUsage: limits?.extra_usage ? extraUsage(limits.extra_usage) : null,
    attribution: behaviors
      ? [
          labelUsageAttribution('day', 'Last 24 hours on this device', behaviors.day),
          labelUsageAttribution('week', 'Last 7 days on this device', behaviors.week),
        ].filter((period) => period !== null)
      : [],
    generatedAt: new Date().toISOString(),
    experimental: true,
  }
}

function availability(answer: Snapshot): Pick<UsageReport, 'status' | 'message'> {
  // Only an explicit false counts as unsupported. This comes before the look at the limits, so it
  // also wins when limits are present.
  if (answer.rate_limits_available === false) {
    const message = 'This Claude connection does not expose subscription usage limits.'
    return { status: 'unsupported', message }
  }
  // An empty object is enough to be ready; the report then simply has no windows.
  if (answer.rate_limits) return { status: 'ready', message: null }
  return {
    status: 'unavailable',
    message: 'Claude did not return current subscription usage limits.',
  }
}

function usageWindows(limits: RateLimits): UsageWindow[] {
  return [
    ...windows.flatMap(([field, id, label, scope]) => {
      // A null or absent limit gives no window. One that is present but has a null share keeps its
      // window, with a utilization of null.
      const limit = limits[field]
      return limit ? [{ id, label, scope, primary: scope === 'account', ...usedShare(limit) }] : []
    }),
    ...(limits.model_scoped ?? []).map((limit, index) => ({
      id: `model-${index + 1}`,
      label: cutText(limit.display_name, 120),
      scope: 'model' as const,
      primary: false,
      ...usedShare(limit),
    })),
  ]
}

function usedShare({ utilization, resets_at }: Limit) {
  // A missing time is parsed as an empty text, which gives NaN. The check below has to come before
  // toISOString, which throws on an invalid date.
  const resetsAt = Date.parse(resets_at ?? '')
  return {
    utilization: percentage(utilization),
    resetsAt: isRecordableInstant(resetsAt) ? new Date(resetsAt).toISOString() : null,
  }
}

function extraUsage(extra: ProviderExtraUsage): ExtraUsage {
  // With two fraction digits, 1234 credits are divided by 100 and become 12.34; with none, they
  // stay 1234.
  const fraction = 10 ** fractionDigits(extra)
  // Number.isFinite converts nothing, so null and texts give null rather than 0. Negative amounts
  // become 0.
  const amount = (credits: number | null) =>
    Number.isFinite(credits) ? Math.max(Number(credits), 0) / fraction : null
  return {
    enabled: extra.is_enabled,
    currency: extra.currency ? cutText(extra.currency, 12) : null,
    used: amount(extra.used_credits),
    limit: amount(extra.monthly_limit),
    utilization: percentage(extra.utilization),
  }
}

/** Credits are counted in the smallest unit of their currency. */
function fractionDigits({ decimal_places: given, currency }: ProviderExtraUsage) {
  // The agent's own count comes first, but only within the accepted range; otherwise the currency
  // decides.
  if (isFractionDigits(given)) return given
  if (!currency) return 2
  try {
    // A malformed code such as "credits" makes the constructor throw a RangeError, which is caught
    // below. Lower-case codes are accepted.
    const format = new Intl.NumberFormat('en', { style: 'currency', currency })
    const { maximumFractionDigits: digits } = format.resolvedOptions()
    return isFractionDigits(digits) ? digits : 2
  } catch {
    // The code is not that of a currency.
    return 2
  }
}

/**
 * Accepts whole numbers from 0 to 6, so the divisor lies between 1 and 1,000,000. A text such as
 * "2" is refused.
 */
function isFractionDigits(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= 0 && Number(value) <= 6
}

/** What a period's use went into; null when the provider's figures make no sense. */
function labelUsageAttribution(
  id: UsageAttribution['id'],
  label: string,
  period: Partial<Period> = {},
): UsageAttribution | null {
  // These sources carry no count of their own, so it is null; behaviors bring theirs along.
  const named = (kind: UsageAttributionItem['kind'], sources: Period['agents'] = []) =>
    sources.map(({ name, pct }) => ({
      kind,
      label: cutText(name, 160),
      utilization: percentage(pct),
      count: null,
    }))
  // The period is accepted or dropped as a whole: one entry that doesn't fit, such as an agent
  // with an empty name, is enough. Shares are limited beforehand, so a 101 arrives as 100 and
  // doesn't cost the period.
  const attribution = usageAttributionSchema.safeParse({
    id,
    label,
    requestCount: period.request_count,
    sessionCount: period.session_count,
    items: [
      ...(period.behaviors ?? []).map(({ key, pct, count }) => ({
        kind: 'behavior',
        label: behaviorLabels.get(key) ?? 'Other activity',
        utilization: percentage(pct),
        count,
      })),
      ...named('agent', period.agents),
      ...named('skill', period.skills),
      ...named('plugin', period.plugins),
      ...named('connector', period.mcp_servers),
    ],
  })
  // A failed parse has no data, which becomes the null that mapUsageSnapshot filters out.
  return attribution.data ?? null
}

/**
 * NaN, infinite and missing shares give null, which keeps "unknown" apart from 0.
 */
function percentage(share: number | null) {
  return Number.isFinite(share) ? Math.min(Math.max(Number(share), 0), 100) : null
}
