/*
 * Checks how the provider's usage answer becomes a report: the order and limits of windows, the
 * status, amounts of extra usage and the attribution of each period. Every test passes only the
 * fields it cares about to makeAnswer, which fills in a plain answer around them.
 */
import { expect, test } from 'vitest'
import { mapUsageSnapshot } from './mapUsageSnapshot.ts'

/**
 * Taken from the function's parameter, since the module keeps these types to itself.
 */
type Snapshot = Parameters<typeof mapUsageSnapshot>[0]
type RateLimits = NonNullable<Snapshot['rate_limits']>

test('the windows of the plan keep their order; a share is never outside 0 to 100', () => {
  // The input names Sonnet before the five hours, yet the report follows the mapper's own table.
  // The null week yields no window, while a model with a null share keeps its window. Shares of -5
  // and 130 become 0 and 100, "soon" is no date and gives null, and 10:00 at +02:00 is 08:00 in
  // UTC.
  const report = mapUsageSnapshot(
    makeAnswer({
      subscription_type: 'max',
      rate_limits: {
        seven_day_sonnet: { utilization: -5, resets_at: 'soon' },
        five_hour: { utilization: 130, resets_at: '2030-05-01T10:00:00+02:00' },
        seven_day: null,
        model_scoped: [{ display_name: 'Opus', utilization: null, resets_at: null }],
      },
    }),
  )
  expect(report).toMatchObject({ status: 'ready', message: null, subscriptionLabel: 'Claude Max' })
  expect(report.windows).toEqual([
    {
      id: 'five-hour',
      label: '5 hours',
      scope: 'account',
      primary: true,
      utilization: 100,
      resetsAt: '2030-05-01T08:00:00.000Z',
    },
    {
      id: 'seven-day-sonnet',
      label: 'Sonnet this week',
      scope: 'model',
      primary: false,
      utilization: 0,
      resetsAt: null,
    },
    {
      id: 'model-1',
      label: 'Opus',
      scope: 'model',
      primary: false,
      utilization: null,
      resetsAt: null,
    },
  ])
})

// The flag decides first, even when limits are present. Null limits count as unavailable only when
// the flag is not false.
test.each([
  [{ rate_limits_available: false, rate_limits: { five_hour: null } }, 'unsupported'],
  [{ rate_limits: null }, 'unavailable'],
])('an answer with %j is %s', (answer, status) => {
  expect(mapUsageSnapshot(makeAnswer(answer)).status).toBe(status)
})

// Dollars have two fraction digits and yen none, also in lower case. A given count of 3 overrides
// the currency, but 7 is out of range and the currency decides again. A word that is no currency
// code, or no currency at all, means two digits.
test.each([
  [{ currency: 'USD' }, 12.34],
  [{ currency: 'jpy' }, 1234],
  [{ currency: 'USD', decimal_places: 3 }, 1.234],
  [{ currency: 'JPY', decimal_places: 7 }, 1234],
  [{ currency: 'credits' }, 12.34],
  [{}, 12.34],
  [{ used_credits: -1 }, 0],
  [{ used_credits: null }, null],
])('1234 credits of extra usage with %j are %s', (changes, used) => {
  const extra_usage: RateLimits['extra_usage'] = {
    is_enabled: true,
    monthly_limit: 5000,
    used_credits: 1234,
    utilization: 24,
    ...changes,
  }
  const report = mapUsageSnapshot(makeAnswer({ rate_limits: { extra_usage } }))
  expect(report.extraUsage?.used).toBe(used)
})

test('a period whose figures make no sense is left out, the other one stays', () => {
  const period = {
    request_count: 3,
    session_count: 1,
    behaviors: [
      { key: 'cron' as const, pct: 40, count: 2 },
      { key: 'workflow' as const, pct: 10, count: 1 },
    ],
    agents: [],
    skills: [{ name: 'weekly-report', pct: 20 }],
    plugins: [],
    mcp_servers: [{ name: 'tav', pct: 101 }],
  }
  // The agent without a name makes the whole day invalid. The week stays although one share is
  // 101, because shares are brought down to 100 before the check.
  const day = { ...period, agents: [{ name: '', pct: 20 }] }
  const { attribution } = mapUsageSnapshot(makeAnswer({ behaviors: { day, week: period } }))
  expect(attribution).toEqual([
    {
      id: 'week',
      label: 'Last 7 days on this device',
      requestCount: 3,
      sessionCount: 1,
      items: [
        { kind: 'behavior', label: 'Scheduled work', utilization: 40, count: 2 },
        { kind: 'behavior', label: 'Other activity', utilization: 10, count: 1 },
        { kind: 'skill', label: 'weekly-report', utilization: 20, count: null },
        { kind: 'connector', label: 'tav', utilization: 100, count: null },
      ],
    },
  ])
})

/**
 * The changes come last and replace whole top-level fields; nested objects are not merged.
 */
function makeAnswer(changes: Partial<Snapshot>): Snapshot {
  return {
    session: {
      total_cost_usd: 0,
      total_api_duration_ms: 0,
      total_duration_ms: 0,
      total_lines_added: 0,
      total_lines_removed: 0,
      model_usage: {},
    },
    subscription_type: null,
    rate_limits_available: true,
    rate_limits: {},
    behaviors: null,
    ...changes,
  }
}
