/*
 * Adds up one metric's awards and corrections into totals, a breakdown by activity and a value for
 * each week. Totals and breakdown read the same union of both tables, while the weekly query sums
 * each table by itself. A correction counts at the time of its award, so taking back an old award
 * changes the figure of its old week. Nothing is written here.
 */
import type Database from 'better-sqlite3'
import type { ValueBreakdownRow, ValueWeekPoint } from '../shared/records/valueMetrics.ts'
import type { ValuePeriodRange } from './valuePeriodRange.ts'

export interface AggregateQuery extends ValuePeriodRange {
  metricId: string
  activityLabels: Record<string, string>
}

interface Totals {
  selectedPeriodValue: number
  lifetimeValue: number
  thisWeekValue: number
}

/** Awards, and the corrections to them at the times of those awards. */
const ledger = `
  SELECT occurred_at AS time, quantity, credited_value AS value, activity_id, minutes_per_unit
  FROM awards INDEXED BY awards_metric_breakdown WHERE metric_id = @metricId
  UNION ALL
  SELECT d.attributed_at, d.quantity_delta, d.credited_value_delta, a.activity_id, a.minutes_per_unit
  FROM award_adjustments d JOIN awards a ON a.award_id = d.base_award_id
  WHERE a.metric_id = @metricId`

/**
 * A sum over no rows is NULL in SQL, hence the coalesce to 0. A null selectedFrom means no lower
 * limit. The outer WHERE ends all three figures at selectedThrough, the lifetime included.
 */
const totals = `
  SELECT
    coalesce(sum(value) FILTER (WHERE @selectedFrom IS NULL OR time >= @selectedFrom), 0)
      AS selectedPeriodValue,
    coalesce(sum(value), 0) AS lifetimeValue,
    coalesce(sum(value) FILTER (WHERE time >= @thisWeekFrom AND time < @thisWeekThrough), 0)
      AS thisWeekValue
  FROM (${ledger}) WHERE time < @selectedThrough`

/**
 * Awards of one activity at different rates stay in separate rows. HAVING drops what was wholly
 * taken back, such as an award of 12 with a correction of -12.
 */
const breakdownOf = `
  SELECT activity_id AS activityId, minutes_per_unit AS minutesPerUnit,
    sum(quantity) AS quantity, sum(value) AS creditedValue
  FROM (${ledger})
  WHERE time < @selectedThrough AND (@selectedFrom IS NULL OR time >= @selectedFrom)
  GROUP BY activity_id, minutes_per_unit
  HAVING sum(quantity) > 0 OR sum(value) > 0
  ORDER BY creditedValue DESC, activityId, minutesPerUnit`

/**
 * The start belongs to the week and the end does not, so an award right on the border counts in
 * one week only.
 */
const week = `
  SELECT
    (SELECT coalesce(sum(credited_value), 0) FROM awards
     WHERE metric_id = @metricId AND occurred_at >= @from AND occurred_at < @through)
    +
    (SELECT coalesce(sum(d.credited_value_delta), 0)
     FROM award_adjustments d JOIN awards a ON a.award_id = d.base_award_id
     WHERE a.metric_id = @metricId AND d.attributed_at >= @from AND d.attributed_at < @through)`

/** The figures of one metric. */
export function aggregateValue(
  database: Database.Database,
  { weeklyBuckets, activityLabels, ...query }: AggregateQuery,
) {
  const { metricId } = query
  const started = database
    .prepare(`SELECT value FROM metadata WHERE key = 'tracking-started-at'`)
    .pluck()
    .get() as string | undefined
  // The opening of the database writes this row, so a ledger without it is not reported on.
  if (!started) throw new Error('Value metrics tracking metadata is unavailable')
  const rows = database.prepare(breakdownOf).all(query) as Omit<ValueBreakdownRow, 'label'>[]
  // Covers all awards of the metric, whatever the chosen period.
  const versions = database
    .prepare('SELECT DISTINCT rate_card_version FROM awards WHERE metric_id = ? ORDER BY 1')
    .pluck()
    .all(metricId) as string[]
  const valueOfWeek = database.prepare(week).pluck()
  return {
    trackingStartedAt: started,
    ...(database.prepare(totals).get(query) as Totals),
    breakdown: rows.map((row): ValueBreakdownRow => {
      // An activity that has no label is shown by its id, so its minutes do not vanish from the
      // breakdown.
      const label = activityLabels[row.activityId] ?? row.activityId
      return { ...row, label }
    }),
    weeklySeries: weeklyBuckets.map(({ weekStart, weekEnd, from, through }): ValueWeekPoint => {
      const creditedValue = valueOfWeek.get({ metricId, from, through }) as number
      return { weekStart, weekEnd, creditedValue }
    }),
    rateCardVersions: versions,
  }
}
