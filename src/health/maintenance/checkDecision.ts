import { ProductError } from '../../shared/errors/ProductError.ts'
import { declaresTask } from '../../shared/memory/documentRoles.ts'
import type { MaintenanceDecision } from '../../shared/records/maintenanceDecisions.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import { checkProposal } from '../reviews/applyProposals.ts'

/** Fails unless the recommendation can be applied to the memory as it is read here. */
export async function checkDecision(
  decision: MaintenanceDecision,
  memory: Pick<MemoryRepository, 'read'>,
) {
  const { disposition, proposedOperations, evidenceSubjects } = decision
  if (disposition !== 'pending')
    throw new ProductError('conflict', 'This recommendation has already been handled.')
  if (!proposedOperations.length)
    throw new ProductError('unsupported', 'Review this recommendation individually.')
  for (const { documentId, revision } of evidenceSubjects) {
    if ((await memory.read(documentId)).revision === revision) continue
    const message = 'Supporting memory changed. Review this recommendation again.'
    throw new ProductError('conflict', message)
  }
  for (const operation of proposedOperations) {
    const { revision, frontmatter } = await memory.read(operation.documentId)
    if (revision !== operation.expectedRevision)
      throw new ProductError('conflict', 'Memory changed. Review this recommendation again.')
    if (declaresTask(frontmatter)) throw noTaskControls()
    await checkProposal(memory, operation, true)
  }
}

/** Only the tasks themselves change a task. */
function noTaskControls() {
  const message = 'Task controls are unavailable. Reopen the workspace and try again.'
  return new ProductError('runtime-unavailable', message)
}
