/*
 * Finds which pending recommendations could be applied at this moment and turns them into a batch
 * plan. findReadyDecisions tries checkDecision on each against the indexed memory and keeps those
 * that pass, together with the kind of action they need. planDecisions then gives each its present
 * revision.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import type {
  DecisionBatchPlan,
  MaintenanceDecision,
} from '../../shared/records/maintenanceDecisions.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { HealthPorts } from '../HealthPorts.ts'
import { checkDecision } from './checkDecision.ts'
import { maintenanceDecisionRevision } from './decisionIdentity.ts'

interface ReadyDecision {
  decision: MaintenanceDecision
  action: DecisionBatchPlan['items'][number]['action']
}

interface Surroundings {
  memory: Pick<MemoryRepository, 'readIndexed'>
  ports: Pick<HealthPorts, 'tasks'>
  activeRuns: RoutineOccurrence[]
}

/** The recommendations that the user can apply now: not those that are being checked again. */
export async function findReadyDecisions(
  pending: MaintenanceDecision[],
  { memory, ports, activeRuns }: Surroundings,
) {
  // A run without a maintenance refresh adds no ids here, so ordinary routine runs hold nothing
  // back.
  const checked = new Set(activeRuns.flatMap(refreshedDecisionIds))
  const indexed = { read: (id: string) => memory.readIndexed(id) }
  const ready: ReadyDecision[] = []
  for (const decision of pending) {
    if (checked.has(decision.decisionId)) continue
    try {
      const taskChange = await checkDecision(decision, indexed)
      if (taskChange && !ports.tasks) continue
      // A dismissal becomes 'dismiss-task' and an update 'update-task'; without a task change the
      // operations go to the memory itself.
      const action = taskChange ? (`${taskChange.type}-task` as const) : 'memory-change'
      ready.push({ decision, action })
    } catch (failure) {
      // A ProductError means that this one decision can't be applied, so it is left out and the
      // loop goes on. Other failures end the whole search.
      if (!(failure instanceof ProductError)) throw failure
    }
  }
  return ready
}

export function planDecisions(workspaceId: string, ready: ReadyDecision[]): DecisionBatchPlan {
  const items = ready.map(({ decision, action }) => ({
    decisionId: decision.decisionId,
    revision: maintenanceDecisionRevision(decision),
    title: decision.title,
    ready: true,
    reason: null,
    action,
  }))
  return { workspaceId, items }
}

export function refreshedDecisionIds({ maintenanceRefresh }: RoutineOccurrence) {
  return maintenanceRefresh?.decisions.map(({ decisionId }) => decisionId) ?? []
}
