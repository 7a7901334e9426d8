import { isEnded, jsonField } from '../database/columns.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'

/** Each with the column that holds the digest of its texts. */
const evidenceTables = [
  ['effect_intents', 'digest'],
  ['effect_rollbacks', 'digest'],
  ['review_proofs', 'id'],
  ['receipt_proofs', 'id'],
] as const

const stageTables = ['stage_snapshots', 'stage_snapshot_removals']

/**
 * Deletes what works have left behind that are gone, and the stages of those that have ended. Evidence
 * whose texts are both damaged stays for good: it could be of any work.
 */
export function pruneEvidence({ sql }: RoutineDatabase) {
  for (const [table, digest] of evidenceTables) {
    const owner = `CASE ${['payload', 'copy']
      .map(
        (text) =>
          `WHEN json_valid(${text}) AND (payload = copy OR routine_state_digest(${text}) = ${digest})
            THEN ${jsonField('workId', text)}`,
      )
      .join(' ')} END`
    sql.exec(`DELETE FROM ${table} WHERE ${isGone('work_id')} AND ${owner} IS NOT NULL
      AND ${isGone(owner)}`)
  }
  for (const table of ['review_checkpoints', ...stageTables])
    sql.exec(`DELETE FROM ${table} WHERE ${isGone('work_id')}`)
  const ended = `SELECT id FROM supervision WHERE kind = 'work' AND ${isEnded('payload')}`
  for (const table of stageTables) sql.exec(`DELETE FROM ${table} WHERE work_id IN (${ended})`)
}

function isGone(workId: string) {
  return `${workId} NOT IN (SELECT id FROM supervision WHERE kind = 'work')`
}
