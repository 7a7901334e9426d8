/*
 * Builds the routine request that has a recommendation checked again. buildRecheckRequest refuses
 * a decision that is handled, foreign to the workspace or changed since the caller saw it, then
 * hands its documents to recheckRequest. That function fills in the request itself and can take
 * several decisions at once, with one of them choosing the routine.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { MaintenanceDecision } from '../../shared/records/maintenanceDecisions.ts'
import type { RoutineRequest } from '../../shared/records/routineOverview.ts'
import type { MaintenanceRefresh } from '../../shared/records/routineProgress.ts'
import {
  decisionTargets,
  maintenanceDecisionRevision,
  reviewRoutineId,
} from './decisionIdentity.ts'

/** Asks the review that a recommendation comes from to look at it again, for the user. */
export function buildRecheckRequest(
  decision: MaintenanceDecision,
  workspaceId: string,
  expectedRevision: string,
): RoutineRequest {
  const { decisionId, disposition } = decision
  const revision = maintenanceDecisionRevision(decision)
  const isCurrent = decision.workspaceId === workspaceId && disposition === 'pending'
  // The revision is hashed anew from the decision, so a caller that holds an older one gets a
  // conflict instead of a recheck of something it has not seen.
  if (!isCurrent || revision !== expectedRevision) {
    const message = 'This recommendation changed. Reopen it before refreshing.'
    throw new ProductError('conflict', message)
  }
  const targetIds = decisionTargets(decision)
  if (!targetIds.length) {
    const message = 'No source remains to recheck. Leave this recommendation unchanged.'
    throw new ProductError('validation-failed', message)
  }
  return recheckRequest(decision, {
    decisions: [{ decisionId, revision, targetIds }],
    automatic: false,
  })
}

/** The request for a recheck of decisions that come from the same review as this one. */
export function recheckRequest(
  { ruleId }: MaintenanceDecision,
  maintenanceRefresh: MaintenanceRefresh,
): RoutineRequest {
  // Targets shared by several decisions are sent once: ['a', 'b'] and ['b', 'c'] become ['a', 'b',
  // 'c'].
  return {
    routineId: reviewRoutineId(ruleId),
    origin: maintenanceRefresh.automatic ? 'normal' : 'manual',
    targetIds: [...new Set(maintenanceRefresh.decisions.flatMap(({ targetIds }) => targetIds))],
    rebuild: true,
    maintenanceRefresh,
    setup: null,
    historyRange: null,
  }
}
