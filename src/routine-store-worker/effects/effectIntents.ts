/*
 * Stores and reads the write intents of works in effect_intents. A row is turned back into an
 * intent by readEvidence, and the paged read also checks that each one belongs to the given work.
 * The admission checks use readIntent to compare what they are offered with what was recorded.
 */
import type * as z from 'zod'
import type { RecordPage } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { effectPageQuerySchema } from '../../shared/node/supervision/effectRecovery.ts'
import { type EffectIntent, effectIntentSchema } from '../../shared/node/supervision/workEffects.ts'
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

/** Every change of memory, written down before it is made. */
export const effectIntents: EvidenceTable<EffectIntent> = {
  name: 'effect_intents',
  schema: effectIntentSchema,
  // These values repeat parts of the record as columns, so that SQL can find, order and keep rows
  // unique without reading the payload.
  columnsOf: ({ workId, sequence, workspaceId, effect }) => ({
    work_id: workId,
    sequence,
    mutation_id: effect.mutation.mutationId,
    workspace: workspaceId,
  }),
  unavailable: 'Routine mutation evidence could not be verified.',
}

export function readIntent({ sql }: RoutineDatabase, workId: string, mutationId: string) {
  const row = sql
    .prepare('SELECT * FROM effect_intents WHERE work_id = ? AND mutation_id = ?')
    .get(workId, mutationId)
  // Null means only that no row exists.
  return row ? readEvidence(effectIntents, row as Row) : null
}

/** The effects of a work in their order, or from the last to the first. */
export function readIntentPage(
  { sql }: RoutineDatabase,
  work: WorkRecord,
  { after, reverse, limit, mutationId }: z.output<typeof effectPageQuerySchema>,
): RecordPage<EffectIntent> {
  const isOfWork = 'SELECT * FROM effect_intents WHERE work_id = ?'
  // One row more than the limit is asked for, to learn whether another page follows. A search by
  // mutation needs neither order nor limit, since work and mutation form the primary key.
  const rows =
    mutationId === undefined
      ? sql
          .prepare(
            `${isOfWork} AND sequence ${reverse ? '<' : '>'} ?
              ORDER BY sequence ${reverse ? 'DESC' : ''} LIMIT ?`,
          )
          .all(work.id, after, limit + 1)
      : sql.prepare(`${isOfWork} AND mutation_id = ?`).all(work.id, mutationId)
  // The extra row is cut off before it is read as evidence.
  const records = (rows as Row[]).slice(0, limit).map((row) => readEvidence(effectIntents, row))
  // One foreign intent fails the whole page, so a reader does not mistake a shortened list for a
  // full one.
  if (!records.every((intent) => isEvidenceOf(work, intent))) {
    throw evidenceUnavailable(effectIntents)
  }
  // With a limit of 20 and 21 rows found, next is the sequence of the 20th record, from which the
  // following page goes on.
  return { records, next: rows.length > limit ? (records.at(-1)?.sequence ?? null) : null }
}

/** An effect that is saved again keeps its place. */
export function saveIntents(database: RoutineDatabase, intents: EffectIntent[]) {
  for (const intent of intents) {
    // On conflict the sequence column stays as it was. A new mutation under a sequence already
    // taken is not covered by this clause and fails on the UNIQUE rule.
    saveEvidence(
      database,
      effectIntents,
      intent,
      `ON CONFLICT (work_id, mutation_id) DO UPDATE
        SET payload = excluded.payload, copy = excluded.copy, digest = excluded.digest`,
    )
  }
}
