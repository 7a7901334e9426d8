/*
 * Keeps review proofs as rows under the digest of their content, and for each work an ordered list
 * of proof ids that makes up its judged batches. Adding a batch reads the list, drops what the new
 * batch supersedes, saves the new proof and writes the list anew. Reading follows the ids back to
 * the proofs and verifies each against the work. No transaction is opened here, so a caller that
 * needs these steps to hold together has to wrap them.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import { recordDigest } from '../../shared/node/supervision/recordDigest.ts'
import {
  acceptReviewProof,
  maximumReviewBytes,
  type ReviewProof,
  reviewProofSchema,
  reviewProofScope,
  verifyReviewProof,
} from '../../shared/node/supervision/reviewProofs.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { parseJson } from '../../shared/parseJson.ts'
import type { MemoryReviewBatch } from '../../shared/records/memoryReviews.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { type ProofRow, proofRow } from './proofRow.ts'

/**
 * Holds on both sides: an addition trims the list to its newest 100 batches, and a read refuses a
 * longer one.
 */
const maximumBatches = 100

export function assertReviewRoutine({ routineId }: WorkRecord) {
  if (routineId === 'memory-reconcile-weekly' || routineId === 'memory-review-monthly') return
  throw new ProductError(
    'validation-failed',
    'This routine does not admit bounded review judgments.',
  )
}

/** Saves the judgments of a batch, and answers the id under which they prove themselves. */
export function saveReview(
  database: RoutineDatabase,
  work: WorkRecord,
  batch: MemoryReviewBatch,
  subjects: ReviewProof['subjects'] = {},
) {
  assertReviewRoutine(work)
  const { id: workId, workspaceId, generation } = work
  // The identity and scope come from the work and are part of the digest, so the same batch saved
  // for another work gets another id.
  const proof = reviewProofSchema.parse({
    workId,
    workspaceId,
    generation,
    scope: reviewProofScope(work),
    batch,
    subjects,
  })
  // Counts UTF-8 bytes, not characters, so text beyond ASCII reaches the limit sooner.
  if (Buffer.byteLength(JSON.stringify(proof)) > maximumReviewBytes) {
    throw new ProductError('validation-failed', 'Review proof exceeds its byte limit.')
  }
  const id = recordDigest(proof)
  saveRow(database, proofRow(id, proof))
  // The id is answered only after the saved row has been read back and verified against the work.
  verifyReviewProof(readReview(database, id), id, work)
  return id
}

/** Reads a proof, and mends its row from the text that is still intact. */
export function readReview(database: RoutineDatabase, id: string): ReviewProof {
  const row = database.sql.prepare('SELECT * FROM review_proofs WHERE id = ?').get(id) as
    | ProofRow
    | undefined
  const proof = row && acceptReviewRow({ ...row, id })
  if (!proof) {
    throw new ProductError('uncertain-outcome', 'Saved review proof is unavailable.')
  }
  const mended = proofRow(id, proof)
  // The row is compared with one built afresh from the accepted proof, so one damaged text is
  // enough to have both written again. A read can therefore write.
  if (!isSameJson(row, mended)) saveRow(database, mended)
  return proof
}

/** The proof of a row, from whichever of its two texts is intact. */
export function acceptReviewRow({ id, payload, copy }: ProofRow) {
  return acceptReviewProof(parseJson(payload), id) ?? acceptReviewProof(parseJson(copy), id)
}

/** The batches that a work has judged, in their order. */
export function readBatches(database: RoutineDatabase, work: WorkRecord) {
  // One id more than the limit is asked for: 101 results show that the list is too long, without
  // loading the rest.
  const ids = database.sql
    .prepare(
      `SELECT proof_id FROM review_checkpoints WHERE work_id = ? ORDER BY ordinal, proof_id LIMIT ?`,
    )
    .pluck()
    .all(work.id, maximumBatches + 1) as string[]
  if (ids.length > maximumBatches) {
    throw new ProductError('uncertain-outcome', 'Saved review projection exceeds its bound.')
  }
  return ids.map((id) => ({
    id,
    batch: verifyReviewProof(readReview(database, id), id, work).batch,
  }))
}

/** Adds a batch to those that a work has judged, in place of what it judges again. */
export function addBatch(database: RoutineDatabase, work: WorkRecord, batch: MemoryReviewBatch) {
  const judged = new Set(batch.judgments.map(({ targetDocumentId }) => targetDocumentId))
  // A batch gives way to one with its id, or to one of the same context and snapshot that covers
  // all its documents. If the earlier one judged A and B, a new one for A, B and C replaces it; a
  // new one for A alone doesn't, or the judgment of B would be lost.
  const isReplaced = (earlier: MemoryReviewBatch) =>
    earlier.batchId === batch.batchId ||
    (earlier.contextHash === batch.contextHash &&
      earlier.workspaceSnapshotHash === batch.workspaceSnapshotHash &&
      earlier.judgments.every(({ targetDocumentId }) => judged.has(targetDocumentId)))
  const kept = readBatches(database, work).filter((earlier) => !isReplaced(earlier.batch))
  // The new batch goes last, so trimming drops the oldest: of 100 kept and one new, the first is
  // left out.
  const batches = [...kept.map((earlier) => earlier.batch), batch].slice(-maximumBatches)
  if (Buffer.byteLength(JSON.stringify(batches)) > maximumReviewBytes) {
    throw new ProductError('validation-failed', 'Review checkpoint exceeds its byte limit.')
  }
  const ids = [...kept.map(({ id }) => id), saveReview(database, work, batch)]
  // Only the list is cleared. Proofs that drop out of it stay in their own table and can still be
  // read by id.
  database.sql.prepare('DELETE FROM review_checkpoints WHERE work_id = ?').run(work.id)
  const insert = database.sql.prepare('INSERT INTO review_checkpoints VALUES (?, ?, ?)')
  for (const [ordinal, id] of ids.slice(-maximumBatches).entries()) insert.run(work.id, ordinal, id)
}

/**
 * Replaces a row of the same id, which mending relies on: an ignored insert would leave the
 * damaged text in place.
 */
function saveRow({ sql }: RoutineDatabase, row: ProofRow) {
  sql
    .prepare(
      `INSERT OR REPLACE INTO review_proofs (id, workspace, work_id, payload, copy)
        VALUES (@id, @workspace, @work_id, @payload, @copy)`,
    )
    .run(row)
}
