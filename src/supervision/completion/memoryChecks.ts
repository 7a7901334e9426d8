/*
 * Ties the steps and routines of the memory to the functions that prove their work.
 * `CompletionVerifier` looks for a check by step first and then by routine, so the keys mix both
 * kinds of name. Each check closes over the same sources and gets only the claim.
 */
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { CompletionCheck, CompletionChecks, ReceiptClaim } from './CompletionVerifier.ts'
import { type HealthEvidence, verifyCheckpoint } from './verifyCheckpoint.ts'
import { type ReviewSources, verifyReview } from './verifyReview.ts'

interface Sources extends ReviewSources {
  memory: MemoryRepository
  health: HealthEvidence
}

/** How the work of the memory routines is compared with the memory. */
export function memoryChecks(sources: Sources): CompletionChecks {
  const checkpoint: CompletionCheck = { verify: (claim) => verifyCheckpoint(sources, claim) }
  const review: CompletionCheck = { verify: (claim) => verifyReview(sources, claim) }
  return {
    'trash-retention': { verify: (claim) => verifyTrash(sources, claim) },
    'maintenance-checkpoint': checkpoint,
    // A retry of the tidy tells of the same under its own name.
    'memory-tidy-daily': checkpoint,
    'memory-reconcile-weekly': review,
    'memory-review-monthly': review,
  }
}

async function verifyTrash({ memory }: Sources, { receipt }: ReceiptClaim) {
  const { stepId, counts, completedTargetIds: targets } = receipt
  const { retentionDays } = counts
  // Compared with undefined because 0 days is a valid retention. A receipt that names no days
  // proves nothing, and the memory isn't asked.
  const isEmptied =
    retentionDays !== undefined && (await memory.verifyTrashRetention(retentionDays))
  // The receipt's targets count only if the trash holds to the retention; otherwise none does and
  // the step may run again.
  return isEmptied
    ? { status: 'verified' as const, evidence: [stepId, retentionDays], targets }
    : { status: 'needs-recovery' as const, evidence: stepId, targets: [] }
}
