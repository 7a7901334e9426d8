import type {
  MemoryReviewer,
  ReviewOutcome,
  ReviewRequest,
} from '../../routines/memory/reviews/MemoryReviewer.ts'
import { configureRun } from '../../runtime/profiles/configureRun.ts'
import type { AiCapacityArbiter } from '../../runtime/registry/AiCapacityArbiter.ts'
import type { RuntimeRegistry } from '../../runtime/registry/RuntimeRegistry.ts'
import { runRoutineStage } from '../../runtime/stages/runRoutineStage.ts'
import { AgentRunBudgets } from '../../runtime/stages/stageBudgets.ts'
import { marginMs } from './askReviewer.ts'
import { MemoryReview } from './MemoryReview.ts'

interface Needs {
  registry: RuntimeRegistry
  capacity: Pick<AiCapacityArbiter, 'acquireRunCapacity'>
  workspaceId: string
  workspacePath: string
}

/** Has the AI judge documents of the memory, a few at a time. It changes nothing. */
export class MemoryReviewRunner implements MemoryReviewer {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async review(request: ReviewRequest): Promise<ReviewOutcome> {
    const { registry, capacity, workspaceId, workspacePath } = this.#needs
    const { profile, signal, deadlineAt, documents, settledTargetIds } = request
    const { timeoutMs } = AgentRunBudgets.discovery
    if (deadlineAt - Date.now() < timeoutMs + marginMs) {
      const pending = documents.filter(({ id }) => !settledTargetIds.includes(id))
      return {
        ...{ judgments: [], failures: [], connectorReads: 0 },
        pendingTargetIds: pending.map(({ id }) => id),
        effectiveProfile: profile,
        ...{ fallbackReason: null, issueCode: null, partialReason: null },
      }
    }
    const configuration = await runRoutineStage({
      ...{ signal, timeoutMs },
      work: () => configureRun(registry, profile, workspacePath),
    })
    const place = { registry, workspaceId, workspacePath, configuration }
    const acquireExtra = () => capacity.acquireRunCapacity('routine-review', profile)
    return new MemoryReview(place, request, acquireExtra).run()
  }
}
