import type { Database } from 'better-sqlite3'
import { verifyCheckpointProof } from '../../shared/node/supervision/checkpointProofs.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { CheckpointProofReference, StepReceipt } from '../../shared/records/routineProgress.ts'
import { routineOfStep } from '../../shared/routines/stepReceipts.ts'
import type { ProofRow } from '../proofs/proofRow.ts'
import { acceptReceiptRow } from '../proofs/receiptProof.ts'
import { isRootOf } from '../work/linkedWorks.ts'
import type { SnapshotRecords } from './SnapshotRecords.ts'

/**
 * Throws when a receipt rests on an earlier one that isn't its own. One that is damaged or lost is
 * refused when it is read, and must not keep all else from being restored.
 */
export function assertProofChains(database: Database, snapshot: SnapshotRecords) {
  const find = database.prepare('SELECT * FROM receipt_proofs WHERE id = ?')
  const assertPrior = (
    prior: CheckpointProofReference,
    owner: Pick<WorkRecord, 'id' | 'workspaceId' | 'generation'>,
    stepId: string,
  ) => {
    const row = find.get(prior.id) as ProofRow | undefined
    const proof = row && acceptReceiptRow(row)
    if (proof) verifyCheckpointProof(proof, prior, owner, stepId)
  }

  for (const row of database.prepare('SELECT * FROM receipt_proofs').iterate()) {
    const proof = acceptReceiptRow(row as ProofRow)
    if (!proof) continue
    const { workId: id, workspaceId, generation, receipt } = proof
    const { priorProof, stepId } = receipt
    if (priorProof) assertPrior(priorProof, { id, workspaceId, generation }, stepId)
  }
  for (const [id, { payload }] of snapshot.runs) {
    // Few runs have one, and to read them all takes seconds.
    const run = String(payload).includes('"priorProof"') && snapshot.run(id)
    if (!run) continue
    for (const receipt of run.stepReceipts) {
      const { priorProof, stepId } = receipt
      const owner = priorProof && ownerOf(snapshot, run, receipt)
      if (owner) assertPrior(priorProof, owner, stepId)
    }
  }
}

function ownerOf(
  { works }: SnapshotRecords,
  run: RoutineOccurrence,
  { verification, stepId }: StepReceipt,
) {
  if (verification) return works.get(verification.workId)
  const routineId = routineOfStep(run, stepId)
  return [...works.values()].find((work) => work.routineId === routineId && isRootOf(run, work))
}
