/*
 * Brings the credit within a scope in line with the outcomes that are active now. Active awards
 * first join the scope for good, then each member's net figures are compared with what they should
 * be, and the difference is written as an adjustment. It must run after the awards are inserted,
 * since it finds them in their table.
 */
import type Database from 'better-sqlite3'
import { sha256Hex } from '../shared/node/sha256Hex.ts'
import type { ValueReconciliation } from '../shared/records/valueMetrics.ts'

interface Member {
  awardId: string
  activityId: string
  outcomeKey: string
  occurredAt: string
  baseQuantity: number
  baseValue: number
  /** With all corrections so far. */
  quantity: number
  value: number
}

/**
 * The LEFT JOIN keeps awards that have no corrections yet; their missing sums count as 0.
 */
const members = `
  SELECT a.award_id AS awardId, a.activity_id AS activityId, a.occurred_at AS occurredAt,
    a.outcome_deduplication_key AS outcomeKey, a.quantity AS baseQuantity,
    a.credited_value AS baseValue,
    a.quantity + coalesce(sum(d.quantity_delta), 0) AS quantity,
    a.credited_value + coalesce(sum(d.credited_value_delta), 0) AS value
  FROM award_scope_members m
  JOIN awards a USING (award_id)
  LEFT JOIN award_adjustments d ON d.base_award_id = a.award_id
  WHERE m.scope_key = ? AND m.metric_id = ?
  GROUP BY a.award_id ORDER BY a.award_id`

/**
 * Within its scope, only the active outcomes keep their credit: that of all others is taken back, and
 * given again when they return. Answers the metric of each correction.
 */
export function reconcileAwards(
  database: Database.Database,
  { scopeKey, reconciliationKey, metricId, activeOutcomes, occurredAt }: ValueReconciliation,
) {
  const join = database.prepare(`
    INSERT OR IGNORE INTO award_scope_members
    SELECT ?, metric_id, award_id FROM awards
    WHERE metric_id = ? AND activity_id = ? AND outcome_deduplication_key = ?`)
  for (const { activityId, outcomeDeduplicationKey } of activeOutcomes)
    join.run(scopeKey, metricId, activityId, outcomeDeduplicationKey)

  const active = new Set(activeOutcomes.map((one) => one.activityId + one.outcomeDeduplicationKey))
  const adjust = database.prepare(`
    INSERT OR IGNORE INTO award_adjustments VALUES (?, ?, ?, ?, ?, ?, ?, ?)`)
  const changed = (database.prepare(members).all(scopeKey, metricId) as Member[]).filter((one) => {
    const isActive = active.has(one.activityId + one.outcomeKey)
    // The wanted figure less the present one. An award of 12 that is no longer active gives 0 - 12
    // = -12; when it returns, its net is 0 and the result is 12 - 0 = 12.
    const quantity = (isActive ? one.baseQuantity : 0) - one.quantity
    const value = (isActive ? one.baseValue : 0) - one.value
    // Sums of REAL values may miss zero by a trace, which must not become a correction.
    if (quantity === 0 && Math.abs(value) < 0.000001) return false
    const state = isActive ? 'active' : 'inactive'
    const id = sha256Hex([reconciliationKey, one.awardId, state].join('\n'))
    // No row is added when this reconciliation has already corrected the award, and the filter
    // then leaves it out of the answer.
    return adjust.run(
      id,
      scopeKey,
      reconciliationKey,
      one.awardId,
      occurredAt,
      one.occurredAt,
      quantity,
      value,
    ).changes
  })
  return changed.map(() => metricId)
}
