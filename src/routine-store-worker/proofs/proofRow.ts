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
