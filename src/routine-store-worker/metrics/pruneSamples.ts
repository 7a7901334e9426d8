import type { Database } from 'better-sqlite3'
import { jsonField } from '../database/columns.ts'

/** Deletes old measurements, and what none of the others refers to any more. */
export function pruneSamples(sql: Database, boundary: string) {
  sql.prepare('DELETE FROM routine_operating_metrics WHERE time < ?').run(Date.parse(boundary))
  // A measurement that can't be read may refer to any of them.
  sql.exec(`DELETE FROM routine_metric_eligibility
    WHERE NOT EXISTS (SELECT 1 FROM routine_operating_metrics
        WHERE NOT json_valid(payload) AND NOT json_valid(copy))
      AND id NOT IN (SELECT coalesce(${jsonField('eligibility')}, '') FROM routine_operating_metrics
        UNION SELECT coalesce(${jsonField('eligibility', 'copy')}, '') FROM routine_operating_metrics)`)
}
