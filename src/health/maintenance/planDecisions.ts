import type {
  DecisionBatchPlan,
  MaintenanceDecision,
} from '../../shared/records/maintenanceDecisions.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import { checkDecision } from './checkDecision.ts'
import { maintenanceDecisionRevision } from './decisionIdentity.ts'

/** The recommendations that the user can apply now: not those that are being checked again. */
export async function findReadyDecisions(
  pending: MaintenanceDecision[],
  memory: Pick<MemoryRepository, 'readIndexed'>,
  activeRuns: RoutineOccurrence[],
) {
  const checked = new Set(activeRuns.flatMap(refreshedDecisionIds))
  const indexed = { read: (id: string) => memory.readIndexed(id) }
  const ready: MaintenanceDecision[] = []
  for (const decision of pending) {
    if (checked.has(decision.decisionId)) continue
    const isReady = await checkDecision(decision, indexed).then(
      () => true,
      () => false,
    )
    if (isReady) ready.push(decision)
  }
  return ready
}

export function planDecisions(
  workspaceId: string,
  ready: MaintenanceDecision[],
): DecisionBatchPlan {
  const items = ready.map((decision) => ({
    decisionId: decision.decisionId,
    revision: maintenanceDecisionRevision(decision),
    title: decision.title,
    ready: true,
    reason: null,
    action: 'memory-change' as const,
  }))
  return { workspaceId, items }
}

export function refreshedDecisionIds({ maintenanceRefresh }: RoutineOccurrence) {
  return maintenanceRefresh?.decisions.map(({ decisionId }) => decisionId) ?? []
}
