/*
 * Carries out a recommendation to regenerate Now.md through the health repairs. It scans first,
 * looks among the open findings for one about that page, and repairs it. The result is the
 * resolution to store: accepted with the repair's receipt, or resolved elsewhere when no such
 * finding is open.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isNowPage, nowRegenerationAction } from '../../shared/health/nowRegenerationAction.ts'
import type { MaintenanceDecision } from '../../shared/records/maintenanceDecisions.ts'
import type { HealthRepairs } from '../repairs/HealthRepairs.ts'
import type { HealthScans } from '../scans/HealthScans.ts'
import type { MemoryHealthWorkerClient } from '../worker/MemoryHealthWorkerClient.ts'
import type { Resolution } from './MaintenanceDecisionStore.ts'

interface Health {
  scans: HealthScans
  worker: MemoryHealthWorkerClient
  repairs: HealthRepairs
}

/**
 * Writes Now.md anew, where a recommendation has that as its only remedy. Answers how it is settled
 * then; null for any other recommendation.
 */
export async function regenerateNowFromDecision(
  decision: MaintenanceDecision,
  { scans, worker, repairs }: Health,
): Promise<Resolution | null> {
  const action = nowRegenerationAction(decision)
  if (!action) return null
  // The scan has to complete before the query. Otherwise a missing finding could come from a scan
  // that failed and would be taken below for a page already put right.
  const { status } = await scans.checkAgain({ trigger: 'manual' })
  if (status !== 'completed')
    throw new ProductError('internal', 'Tavrin could not check Now.md. Try again.')

  const { items } = await worker.query({
    evidenceClasses: ['certain'],
    states: ['open'],
    ruleIds: [action.healthRuleId],
    scopes: ['generated'],
    limit: 100,
  })
  const finding = items.find(({ subjects }) => subjects.some(({ path }) => isNowPage(path)))
  if (!finding) return { disposition: 'resolved-elsewhere' }

  const receipt = await repairs.repair(finding.fingerprint, { isChosen: true })
  // Success needs both the status and the passed postcondition; either one missing leaves the
  // recommendation unsettled, because this throws before a resolution is returned.
  if (receipt.status !== 'succeeded' || !receipt.postconditionPassed) {
    const message = 'Now.md could not be updated. No changes were kept. Try again.'
    throw new ProductError('validation-failed', message)
  }
  // The mutation ids, undo tokens and receipt id tie the decision to this very repair.
  return {
    disposition: 'accepted',
    resolutionMutationIds: receipt.mutations.map(({ mutationId }) => mutationId),
    undoTokens: receipt.undoTokens,
    resolutionRepairReceiptId: receipt.receiptId,
  }
}
