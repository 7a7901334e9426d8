import { ProductError } from '../../shared/errors/ProductError.ts'
import type { MaintenanceDecision } from '../../shared/records/maintenanceDecisions.ts'
import { checkProposal, type DocumentReader } from '../reviews/applyProposals.ts'
import { findTaskChange } from './taskChange.ts'

/**
 * Fails unless the recommendation can be applied to the memory as it is read here. Answers what it means
 * for a task, if it concerns one.
 */
export async function checkDecision(decision: MaintenanceDecision, memory: DocumentReader) {
  const { disposition, proposedOperations, evidenceSubjects } = decision
  if (disposition !== 'pending')
    throw new ProductError('conflict', 'This recommendation has already been handled.')
  if (!proposedOperations.length)
    throw new ProductError('unsupported', 'Review this recommendation individually.')
  // First, since it says more about a task that has changed.
  const taskChange = await findTaskChange(decision, memory)
  for (const { documentId, revision } of evidenceSubjects) {
    if ((await memory.read(documentId)).revision === revision) continue
    const message = 'Supporting memory changed. Review this recommendation again.'
    throw new ProductError('conflict', message)
  }
  if (taskChange) return taskChange
  for (const operation of proposedOperations) {
    const { revision } = await memory.read(operation.documentId)
    if (revision !== operation.expectedRevision)
      throw new ProductError('conflict', 'Memory changed. Review this recommendation again.')
    await checkProposal(memory, operation, true)
  }
  return undefined
}
