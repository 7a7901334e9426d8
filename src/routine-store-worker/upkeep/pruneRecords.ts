import { isActive, isEnded, jsonField } from '../database/columns.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'

/** What the user can undo or look up, as `JSON.stringify` writes it. */
const evidence = /"(?:undoTokens?|repairReceiptIds|actionReceiptIds)":(?:"[^"]|\[[^\]])/

const field = (path: string, row = 'one') => jsonField(path, `${row}.payload`)
const isBefore = (time: string) => `julianday(${time}) < julianday(@boundary)`
const isFenced = `EXISTS (SELECT 1 FROM quarantine WHERE kind = one.kind AND id = one.id)`
const ofSameDependency = (kind: string) => `SELECT 1 FROM supervision AS other
  WHERE other.kind = '${kind}' AND ${field('dependencyKey', 'other')} = ${field('dependencyKey')}
    AND ${field('workspaceId', 'other')} = ${field('workspaceId')}`

/** Finds what is still needed. The rest may go once it is old. */
const keepRecords = [
  // Only the texts of old runs are looked at, which is what takes time.
  `INSERT INTO temp.kept_runs SELECT id FROM runs
    WHERE CASE WHEN ${isBefore('completed')}
      THEN hot = 1 OR ${isActive} OR id IN (SELECT id FROM quarantine WHERE kind = 'run')
        OR NOT json_valid(payload) OR carries_evidence(payload)
      ELSE 1 END`,
  `INSERT INTO temp.kept_works SELECT id FROM supervision AS one
    WHERE kind = 'work' AND ((${isEnded('one.payload')}) IS NOT 1 OR ${field('retentionPinned')} = 1
      OR ${isFenced} OR NOT EXISTS (SELECT 1 FROM supervision_committed AS copy
        WHERE copy.kind = one.kind AND copy.id = one.id))`,
  `INSERT OR IGNORE INTO temp.kept_works
    SELECT work_id FROM work_links WHERE occurrence_id IN (SELECT id FROM temp.kept_runs)`,
  // What was published can only be undone together with what it was published upon.
  `INSERT OR IGNORE INTO temp.kept_works
    WITH RECURSIVE kept (id) AS (
      SELECT id FROM temp.kept_works UNION
      SELECT CASE parent.type WHEN 'object' THEN json_extract(parent.value, '$.workId') END
        FROM kept JOIN supervision AS one ON one.kind = 'work' AND one.id = kept.id,
          json_each(CASE WHEN json_valid(one.payload) THEN one.payload ELSE '{}' END,
            '$.checkpoint.publicationParents') AS parent)
    SELECT id FROM kept WHERE id IS NOT NULL`,
  `INSERT OR IGNORE INTO temp.kept_runs
    SELECT occurrence_id FROM work_links WHERE work_id IN (SELECT id FROM temp.kept_works)`,
  `INSERT OR IGNORE INTO temp.kept_runs
    SELECT source_id FROM settlements WHERE (workspace, issue_id) IN (
      SELECT ${field('workspaceId')}, ${field('checkpoint.issueId')} FROM supervision AS one
        WHERE kind = 'work' AND id IN (SELECT id FROM temp.kept_works))`,
]

const deleteRuns = `DELETE FROM runs
  WHERE ${isBefore('completed')} AND id NOT IN (SELECT id FROM temp.kept_runs)`

/** In this order: an episode holds back its work and its incident. */
const deleteRest = [
  `DELETE FROM settlements WHERE source_id NOT IN (SELECT id FROM runs)`,
  `DELETE FROM work_links WHERE occurrence_id NOT IN (SELECT id FROM runs)`,
  `INSERT OR IGNORE INTO temp.kept_works SELECT work_id FROM work_links`,
  `DELETE FROM supervision AS one
    WHERE kind = 'episode' AND NOT ${isFenced}
      AND ${field('state')} IN ('resolved', 'cancelled') AND ${isBefore(field('completedAt'))}
      AND ${field('workId')} NOT IN (SELECT id FROM temp.kept_works)
      AND NOT EXISTS (${ofSameDependency('incident')}
        AND ${field('state', 'other')} NOT IN ('resolved', 'obsolete'))`,
  `DELETE FROM supervision AS one
    WHERE kind = 'work' AND NOT ${isFenced} AND ${isEnded('one.payload')}
      AND ${isBefore(field('settledAt'))} AND id NOT IN (SELECT id FROM temp.kept_works)
      AND id NOT IN (SELECT coalesce(${field('workId', 'episode')}, '')
        FROM supervision AS episode WHERE kind = 'episode')`,
  `DELETE FROM supervision AS one
    WHERE kind = 'incident' AND NOT ${isFenced}
      AND ${field('state')} IN ('resolved', 'obsolete') AND ${isBefore(field('settledAt'))}
      AND NOT EXISTS (${ofSameDependency('episode')})`,
  // A copy without its row would bring the record back; one that is fenced is all that is left of it.
  ...['supervision_committed', 'supervision_faults'].map(
    (table) => `DELETE FROM ${table} AS one WHERE NOT ${isFenced} AND NOT EXISTS (
      SELECT 1 FROM supervision WHERE kind = one.kind AND id = one.id)`,
  ),
]

/** Deletes, inside a write, what ended before the boundary; answers how many runs that were. */
export function pruneRecords({ sql }: RoutineDatabase, boundary: string) {
  const run = (statement: string) => {
    const prepared = sql.prepare(statement)
    return statement.includes('@boundary') ? prepared.run({ boundary }) : prepared.run()
  }
  sql.function('carries_evidence', { deterministic: true }, (text) =>
    Number(evidence.test(String(text))),
  )
  sql.exec(`
    CREATE TEMP TABLE IF NOT EXISTS kept_runs (id TEXT PRIMARY KEY);
    CREATE TEMP TABLE IF NOT EXISTS kept_works (id TEXT PRIMARY KEY);
    DELETE FROM temp.kept_runs; DELETE FROM temp.kept_works;`)
  for (const statement of keepRecords) run(statement)
  const { changes } = run(deleteRuns)
  for (const statement of deleteRest) run(statement)
  return changes
}
