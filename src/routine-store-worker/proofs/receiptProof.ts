import { ProductError } from '../../shared/errors/ProductError.ts'
import {
  type CheckpointProof,
  checkpointProofSchema,
  isCleanReceipt,
} from '../../shared/node/supervision/checkpointProofs.ts'
import { recordDigest } from '../../shared/node/supervision/recordDigest.ts'
import { parseJson } from '../../shared/parseJson.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'

/** A saved proof, from whichever of its two texts still has the digest that it is stored under. */
export function readReceiptProof(database: RoutineDatabase, id: string): CheckpointProof {
  const row = database.sql
    .prepare('SELECT payload, copy FROM receipt_proofs WHERE id = ?')
    .get(id) as { payload: string; copy: string } | undefined
  for (const text of row ? [row.payload, row.copy] : []) {
    const proof = acceptCheckpointProof(parseJson(text), id)
    if (proof) return proof
  }
  throw new ProductError('uncertain-outcome', 'Checkpoint proof is unavailable.')
}

/** The proof of a finished step under its id; nothing when it is another one, or none. */
export function acceptCheckpointProof(value: unknown, id: string) {
  const { data } = checkpointProofSchema.safeParse(value)
  return data && recordDigest(data) === id && isCleanReceipt(data.receipt) ? data : undefined
}
