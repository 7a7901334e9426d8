/*
 * Stores and reads the attempts to undo effects. An attempt is known by work, sequence and attempt
 * number, while ordinal gives the order in which attempts were first saved and serves as the page
 * cursor. Both reads verify the rows and then check that they belong to the given work.
 */
import type * as z from 'zod'
import type { RecordPage } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import {
  type EffectRollback,
  effectRollbackSchema,
  type rollbackPageQuerySchema,
} from '../../shared/node/supervision/effectRecovery.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import {
  type EvidenceTable,
  evidenceUnavailable,
  readEvidence,
  saveEvidence,
} from '../database/evidence.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import type { Row } from '../database/recordRows.ts'
import { isEvidenceOf } from './isEvidenceOf.ts'

/** Each attempt of recovery to take a change of memory back. */
export const effectRollbacks: EvidenceTable<EffectRollback> = {
  name: 'effect_rollbacks',
  schema: effectRollbackSchema,
  // The ordinal is missing here because SQLite assigns it on insert.
  columnsOf: ({ workId, sequence, attempt, workspaceId }) => ({
    work_id: workId,
    sequence,
    attempt,
    workspace: workspaceId,
  }),
  unavailable: 'Canonical recovery proof is unavailable.',
}

/** The latest attempt to take a change back. */
export function readRollback({ sql }: RoutineDatabase, work: WorkRecord, sequence: number) {
  // Sorted by attempt, not ordinal, since admission counts on from the highest attempt number.
  const row = sql
    .prepare(
      `SELECT * FROM effect_rollbacks WHERE work_id = ? AND sequence = ?
        ORDER BY attempt DESC LIMIT 1`,
    )
    .get(work.id, sequence)
  const rollback = row ? readEvidence(effectRollbacks, row as Row) : null
  if (rollback && !isEvidenceOf(work, rollback)) throw evidenceUnavailable(effectRollbacks)
  return rollback
}

/** The attempts of a work as they were made, or from the last to the first. */
export function readRollbackPage(
  { sql }: RoutineDatabase,
  work: WorkRecord,
  { after, reverse, limit }: z.output<typeof rollbackPageQuerySchema>,
): RecordPage<{ ordinal: number; value: EffectRollback }> {
  // Ordinals start at 1, so 0 begins a forward read at the first row. Backwards, nothing lies
  // below 0, so there it is replaced by the largest exact integer and the read starts at the
  // newest row.
  const rows = sql
    .prepare(
      `SELECT * FROM effect_rollbacks WHERE work_id = ? AND ordinal ${reverse ? '<' : '>'} ?
        ORDER BY ordinal ${reverse ? 'DESC' : ''} LIMIT ?`,
    )
    .all(work.id, reverse && after === 0 ? Number.MAX_SAFE_INTEGER : after, limit + 1) as Row[]
  // Ordinals are counted over all works, so those of one work may have gaps, such as 1, 3 and 4.
  // The number is returned beside the record because the record itself does not hold it.
  const records = rows.slice(0, limit).map((row) => ({
    ordinal: Number(row.ordinal),
    value: readEvidence(effectRollbacks, row),
  }))
  if (!records.every(({ value }) => isEvidenceOf(work, value))) {
    throw evidenceUnavailable(effectRollbacks)
  }
  // The extra row only shows that more follows; the cursor is the ordinal of the last record
  // returned, so the next page begins right after it.
  return { records, next: rows.length > limit ? (records.at(-1)?.ordinal ?? null) : null }
}

/** An attempt that is saved again keeps its place in the history. */
export function saveRollback(database: RoutineDatabase, rollback: EffectRollback) {
  // On conflict only the content is replaced. The row keeps its ordinal, so a step from prepared
  // to verified does not move it past a reader's cursor.
  saveEvidence(
    database,
    effectRollbacks,
    rollback,
    `ON CONFLICT (work_id, sequence, attempt) DO UPDATE
      SET payload = excluded.payload, copy = excluded.copy, digest = excluded.digest`,
  )
}
