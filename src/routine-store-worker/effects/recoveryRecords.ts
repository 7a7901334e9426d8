/*
 * Keeps the findings of recovery in one table: a record for each document, and one for each
 * attempt to undo a change. Records are found by their canonical id, by the latest attempt for a
 * sequence, or in pages by their place in the history. Whatever is read goes through
 * `readEvidence`, and is then compared with the work that asks for it. A record that belongs
 * elsewhere makes the read fail instead of being left out.
 */
import type * as z from 'zod'
import type { RecordPage } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import {
  type CanonicalRecoveryRecord,
  canonicalRecoveryId,
  canonicalRecoveryRecordSchema,
  type effectPlanQuerySchema,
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

/** What recovery has found out of each document, and each of its attempts to undo a change. */
export const recoveryRecords: EvidenceTable<CanonicalRecoveryRecord> = {
  name: 'effect_recovery',
  schema: canonicalRecoveryRecordSchema,
  // These columns repeat what the record says, so that SQL can select by them. A document has no
  // attempts and gets 0; its sequence is that of the last change it tells of.
  columnsOf: (record) => ({
    id: canonicalRecoveryId(record),
    work_id: record.workId,
    workspace: record.workspaceId,
    generation: record.generation,
    basis: record.basis,
    kind: record.kind,
    sequence: record.kind === 'document' ? record.last.sequence : record.sequence,
    attempt: record.kind === 'document' ? 0 : record.attempt,
  }),
  unavailable: 'Canonical recovery proof is unavailable.',
}

export function findRecoveryRecord({ sql }: RoutineDatabase, id: string) {
  const row = sql.prepare('SELECT * FROM effect_recovery WHERE id = ?').get(id)
  return row ? readEvidence(recoveryRecords, row as Row) : null
}

/** What is known of a document, or the latest attempt to undo a change. */
export function readRecoveryRecord(
  database: RoutineDatabase,
  work: WorkRecord,
  { recordGeneration, basis, selector }: z.output<typeof effectPlanQuerySchema>,
) {
  // A caller may ask for an earlier generation of the work; without one, the present generation
  // counts.
  const generation = recordGeneration ?? work.generation
  const record =
    selector.kind === 'document'
      ? findRecoveryRecord(
          database,
          canonicalRecoveryId({ workId: work.id, generation, basis, ...selector }),
        )
      : findLatestAttempt(database, [work.id, generation, basis, selector.sequence])
  // The workspace is not among the values that either lookup searches by, so it has to be compared
  // afterwards.
  if (record && record.workspaceId !== work.workspaceId) throw evidenceUnavailable(recoveryRecords)
  return record
}

/**
 * The key must hold work, generation, basis and sequence in this order, as they fill the
 * placeholders by position.
 */
function findLatestAttempt({ sql }: RoutineDatabase, key: (string | number)[]) {
  const row = sql
    .prepare(
      `SELECT * FROM effect_recovery WHERE work_id = ? AND generation = ? AND basis = ?
          AND kind = 'rollback' AND sequence = ?
        ORDER BY attempt DESC LIMIT 1`,
    )
    .get(...key)
  return row ? readEvidence(recoveryRecords, row as Row) : null
}

/** The attempts to undo a work's changes as they were made, or from the last to the first. */
export function readRollbackPage(
  { sql }: RoutineDatabase,
  work: WorkRecord,
  { after, reverse, limit }: z.output<typeof rollbackPageQuerySchema>,
): RecordPage<{ ordinal: number; value: CanonicalRecoveryRecord }> {
  // Ordinals start above `after`, or below it in reverse. A reverse read from 0 would find
  // nothing, so it begins at the largest safe integer instead. One row more than the limit is
  // fetched to learn whether others follow.
  const rows = sql
    .prepare(
      `SELECT * FROM effect_recovery WHERE work_id = ? AND kind = 'rollback'
          AND ordinal ${reverse ? '<' : '>'} ?
        ORDER BY ordinal ${reverse ? 'DESC' : ''} LIMIT ?`,
    )
    .all(work.id, reverse && after === 0 ? Number.MAX_SAFE_INTEGER : after, limit + 1) as Row[]
  const records = rows.slice(0, limit).map((row) => ({
    ordinal: Number(row.ordinal),
    value: readEvidence(recoveryRecords, row),
  }))
  // One foreign record spoils the page. Records of earlier generations of the same work are fine.
  if (!records.every(({ value }) => isEvidenceOf(work, value))) {
    throw evidenceUnavailable(recoveryRecords)
  }
  // With a limit of 2 and three rows found, two are returned and `next` is the ordinal of the
  // second; with two rows found it is null.
  return { records, next: rows.length > limit ? (records.at(-1)?.ordinal ?? null) : null }
}

/** A record that is saved again keeps its place in the history. */
export function saveRecoveryRecords(database: RoutineDatabase, records: CanonicalRecoveryRecord[]) {
  for (const record of records) {
    // The conflict clause updates the row in place and leaves its ordinal alone. Replacing the row
    // would move it to the end of the pages.
    saveEvidence(
      database,
      recoveryRecords,
      record,
      `ON CONFLICT (id) DO UPDATE SET sequence = excluded.sequence, payload = excluded.payload,
        copy = excluded.copy, digest = excluded.digest`,
    )
  }
}
