import type { Database } from 'better-sqlite3'
import { jsonField } from '../database/columns.ts'

/** Deletes old measurements, and what none of the others refers to any more. */
export function pruneSamples(sql: Database, workspaceId: string, boundary: string) {
  const isOld = 'workspace = ? AND time < ?'
  const old = [workspaceId, Date.parse(boundary)]
  const eligibility = `coalesce(${jsonField('eligibility')}, ${jsonField('eligibility', 'copy')})`
  const referredTo = sql
    .prepare(`SELECT DISTINCT ${eligibility} FROM routine_operating_metrics WHERE ${isOld}`)
    .pluck()
    .all(...old)
  if (!referredTo.length) return
  sql.prepare(`DELETE FROM routine_operating_metrics WHERE ${isOld}`).run(...old)
  // The next measurements mostly refer to the same, so that few of the many are looked at. One that
  // can't be read may refer to any.
  sql
    .prepare(
      `DELETE FROM routine_metric_eligibility AS one
        WHERE id IN (SELECT value FROM json_each(?))
          AND CASE WHEN EXISTS (
              SELECT 1 FROM routine_operating_metrics WHERE ${eligibility} = one.id) THEN 0
            ELSE NOT EXISTS (SELECT 1 FROM routine_operating_metrics
              WHERE NOT json_valid(payload) AND NOT json_valid(copy)) END`,
    )
    .run(JSON.stringify(referredTo))
}
