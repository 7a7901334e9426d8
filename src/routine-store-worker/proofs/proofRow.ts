import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { provenText } from '../database/provenText.ts'

/** A row of `receipt_proofs` or `review_proofs`. Its id is the digest of its proof. */
export interface ProofRow {
  id: string
  workspace: string
  work_id: string
  payload: string
  copy: string
}

export function proofRow(id: string, proof: { workId: string; workspaceId: string }): ProofRow {
  const payload = JSON.stringify(proof)
  return { id, workspace: proof.workspaceId, work_id: proof.workId, payload, copy: payload }
}

/** A row whose id is damaged gets it back from its texts. */
export function withProvenId(row: ProofRow): ProofRow {
  const text = provenText(row.payload, row.copy, row.id)
  return text === undefined ? row : { ...row, id: sha256Hex(text) }
}
