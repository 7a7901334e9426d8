import type { Database } from 'better-sqlite3'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { StoredStageSnapshot } from '../../shared/node/supervision/stageSnapshots.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { type ProofRow, proofRow, withProvenId } from './proofRow.ts'
import { acceptReceiptRow } from './receiptProof.ts'
import { acceptReviewRow } from './reviewLedger.ts'
import { acceptStageRow } from './stageRows.ts'

/**
 * What the turns of a snapshot have saved, by its tables, with the works of the snapshot as they were
 * proven. Read them one by one: a single saved value may have twenty megabytes.
 */
export function restoredProofs(
  snapshot: Database,
  works: ReadonlyMap<string, WorkRecord>,
  workspaceId?: string,
) {
  return {
    receipt_proofs: restoreReceipts(snapshot, workspaceId),
    stage_snapshots: restoreStages(snapshot, works, 'stage_snapshots'),
    stage_snapshot_removals: restoreStages(snapshot, works, 'stage_snapshot_removals'),
    review_proofs: restoreReviews(snapshot),
  }
}

/** One that can't be proven is taken over as it is, and refused when it is read: as before the backup. */
function* restoreReceipts(snapshot: Database, workspaceId: string | undefined) {
  for (const row of proofsOf(snapshot, 'receipt_proofs')) {
    const proof = acceptReceiptRow(row)
    if (proof && workspaceId !== undefined && proof.workspaceId !== workspaceId) {
      throw new ProductError(
        'uncertain-outcome',
        'The snapshot checkpoint proof could not be verified.',
      )
    }
    yield proof ? proofRow(row.id, proof) : row
  }
}

/** A value that can't be proven is left out: its work makes it again. */
function* restoreStages(
  snapshot: Database,
  works: ReadonlyMap<string, WorkRecord>,
  table: 'stage_snapshots' | 'stage_snapshot_removals',
) {
  for (const row of rowsOf<StoredStageSnapshot>(snapshot, table)) {
    const work = works.get(row.work_id)
    const accepted = work && acceptStageRow(row, work)
    if (accepted && (table === 'stage_snapshots' || accepted.value === '')) yield accepted
  }
}

function* restoreReviews(snapshot: Database) {
  for (const row of proofsOf(snapshot, 'review_proofs')) {
    const proof = acceptReviewRow(row)
    yield proof ? proofRow(row.id, proof) : row
  }
}

function* proofsOf(snapshot: Database, table: string) {
  for (const row of rowsOf<ProofRow>(snapshot, table)) yield withProvenId(row)
}

function rowsOf<Row>(snapshot: Database, table: string) {
  return snapshot.prepare(`SELECT * FROM ${table}`).iterate() as IterableIterator<Row>
}
