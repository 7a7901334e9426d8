import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'

/** Whether something was recorded for a work, in this generation of it or an earlier one. */
export function isEvidenceOf(
  { id, workspaceId, generation }: WorkRecord,
  evidence: { workId: string; workspaceId: string; generation: number },
) {
  return (
    evidence.workId === id &&
    evidence.workspaceId === workspaceId &&
    evidence.generation <= generation
  )
}
