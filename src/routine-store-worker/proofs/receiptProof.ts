/*
 * Stores the proofs of finished checkpoint steps under the digest of their own content, and reads
 * them back only while that digest still fits. A save first checks the work's revision and that
 * its run is still running, then the proof itself, then the prior proof it names, and inserts the
 * row last, all in one transaction. A proof names at most one predecessor, so the rows form a
 * chain whose length travels along as a page count.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import {
  type CheckpointProof,
  checkpointProofSchema,
  isCleanReceipt,
} from '../../shared/node/supervision/checkpointProofs.ts'
import { recordDigest } from '../../shared/node/supervision/recordDigest.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { parseJson } from '../../shared/parseJson.ts'
import type { CheckpointProofReference } from '../../shared/records/routineProgress.ts'
import { countSchema } from '../../shared/records/scalars.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { type ProofRow, proofRow } from './proofRow.ts'

/** A saved proof, from whichever of its two texts still has the digest that it is stored under. */
export function readReceiptProof(database: RoutineDatabase, id: string): CheckpointProof {
  const row = database.sql.prepare('SELECT * FROM receipt_proofs WHERE id = ?').get(id) as
    | ProofRow
    | undefined
  const proof = row && acceptReceiptRow({ ...row, id })
  if (proof) return proof
  throw new ProductError('uncertain-outcome', 'Checkpoint proof is unavailable.')
}

/**
 * The copy is tried only when the payload is not accepted. Undefined means that neither text fits
 * the id; the caller decides whether that is an error.
 */
export function acceptReceiptRow({ id, payload, copy }: ProofRow) {
  return acceptCheckpointProof(parseJson(payload), id) ?? acceptCheckpointProof(parseJson(copy), id)
}

/** The proof of a finished step under its id; nothing when it is another one, or none. */
function acceptCheckpointProof(value: unknown, id: string) {
  const { data } = checkpointProofSchema.safeParse(value)
  // The digest is taken from the parsed data, not from the stored text.
  return data && recordDigest(data) === id && isCleanReceipt(data.receipt) ? data : undefined
}

/** Saves what a dispatch of a step has finished, after what earlier ones had. */
export function saveReceiptProof(
  database: RoutineDatabase,
  value: CheckpointProof,
  workRevision: number,
): CheckpointProofReference {
  if (!countSchema.safeParse(workRevision).success) {
    throw new ProductError('validation-failed', 'Invalid checkpoint revision guard.')
  }
  const proof = checkpointProofSchema.parse(value)
  return database.transaction(() => {
    const work = database.supervision.read('work', proof.workId)
    if (!work) {
      throw new ProductError('validation-failed', 'The work of a checkpoint proof is missing.')
    }
    // Guards against a work that moved on after the caller read it: a caller that saw revision 4
    // is refused once the work stands at 5.
    if (work.revision !== workRevision) {
      throw new ProductError('conflict', 'Checkpoint proof admission changed.')
    }
    const { occurrenceId } = work.checkpoint
    // A checkpoint without a text id gives no run, which ends in the same refusal as a run that is
    // no longer running.
    const run = typeof occurrenceId === 'string' ? database.readTrackedRun(occurrenceId) : null
    if (run?.state !== 'running') {
      throw new ProductError('cancelled', 'Checkpoint source admission has stopped.')
    }
    return addReceiptProof(database, work, proof)
  })
}

/** Adds a proof to the chain of its step, inside a write; one that is saved already stays as it is. */
export function addReceiptProof(
  database: RoutineDatabase,
  work: WorkRecord,
  proof: CheckpointProof,
): CheckpointProofReference {
  const id = recordDigest(proof)
  // The new proof has to pass the check that reads apply, so nothing is inserted that a later read
  // would refuse.
  if (!acceptCheckpointProof(proof, id)) {
    throw new ProductError('validation-failed', 'Only completed checkpoint evidence can be paged.')
  }
  const { workId, workspaceId, generation, receipt } = proof
  const isOfWork =
    workId === work.id && workspaceId === work.workspaceId && generation === work.generation
  if (!isOfWork || work.state !== 'active') {
    throw new ProductError('cancelled', 'Checkpoint proof admission has stopped.')
  }
  const { priorProof } = receipt
  // Reading the prior proof throws when it is missing or damaged, so a chain has to be saved from
  // its oldest proof on.
  if (priorProof) assertPriorProof(readReceiptProof(database, priorProof.id), proof, priorProof)

  database.sql
    .prepare(
      'INSERT OR IGNORE INTO receipt_proofs VALUES (@id, @workspace, @work_id, @payload, @copy)',
    )
    .run(proofRow(id, proof))
  // An ignored insert leaves an older row in place, which may be damaged. Reading it back throws
  // then, instead of answering a reference that can't be followed.
  readReceiptProof(database, id)
  // A first proof counts 0 + 1 = 1 page; one whose prior reference says 3 counts 4.
  return { id, pages: (priorProof?.pages ?? 0) + 1 }
}

function assertPriorProof(
  prior: CheckpointProof,
  { workId, workspaceId, generation, receipt }: CheckpointProof,
  { pages }: CheckpointProofReference,
) {
  // The prior proof may come from an earlier generation of the work, but not from a later one. The
  // reference must also count right: if it says 3 pages, the prior proof's own predecessor must
  // say 2.
  const isPrior =
    prior.workId === workId &&
    prior.workspaceId === workspaceId &&
    prior.generation <= generation &&
    prior.receipt.stepId === receipt.stepId &&
    pages === (prior.receipt.priorProof?.pages ?? 0) + 1
  if (!isPrior) {
    throw new ProductError('uncertain-outcome', 'The prior checkpoint proof is unavailable.')
  }
}
