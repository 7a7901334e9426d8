/*
 * Builds a pending decision that proposes to set the status of one document to done.
 * `makeDecision` reads the document from the memory for its path and revision, and `decisionAbout`
 * makes the record from such a subject without reading anything.
 */
import type { MaintenanceDecision } from '../../src/shared/records/maintenanceDecisions.ts'
import type { MemoryRepository } from '../../src/workspace/repository/MemoryRepository.ts'

/** A recommendation of the weekly review: to close this document. */
export async function makeDecision(
  { memory, workspaceId }: { memory: MemoryRepository; workspaceId: string },
  documentId: string,
  changes: Partial<MaintenanceDecision> = {},
): Promise<MaintenanceDecision> {
  // A change to the document after this read leaves the decision on the older revision.
  const { path, revision } = await memory.read(documentId)
  return decisionAbout({ documentId, path, revision }, { workspaceId, ...changes })
}

export function decisionAbout(
  subject: MaintenanceDecision['evidenceSubjects'][number],
  changes: Partial<MaintenanceDecision> & { workspaceId: string },
): MaintenanceDecision {
  // The same revision is the evidence and the one the update expects, so the two agree. Overrides
  // replace whole fields: other `evidenceSubjects` do not alter `proposedOperations`.
  const { documentId, revision } = subject
  // Read once, so that `createdAt` and `updatedAt` are equal.
  const now = new Date().toISOString()
  return {
    schemaVersion: 1,
    decisionId: `decision-${documentId}`,
    occurrenceId: 'weekly-run',
    findingFingerprint: 'a'.repeat(64),
    ruleId: 'routine.memory-reconcile-weekly.judgment',
    ruleVersion: 1,
    evidenceRevisions: [revision],
    evidenceSubjects: [subject],
    title: `Close ${documentId}`,
    recommendation: 'It has ended.',
    proposedOperations: [
      { type: 'update-fields', documentId, expectedRevision: revision, fields: { status: 'done' } },
    ],
    disposition: 'pending',
    userRationale: null,
    deferUntil: null,
    createdAt: now,
    updatedAt: now,
    reopenedAt: null,
    supersedesDecisionId: null,
    resolutionMutationIds: [],
    undoTokens: [],
    resolutionRepairReceiptId: null,
    ...changes,
  }
}
