import { applyProposals } from '../../../health/reviews/applyProposals.ts'
import { MemoryReviewRunner } from '../../../health/reviews/MemoryReviewRunner.ts'
import { ReviewChanges } from '../../../routines/memory/reviews/ReviewChanges.ts'
import { RoutineReviews } from '../../../routines/memory/reviews/RoutineReviews.ts'
import type { RoutineStore } from '../../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

/** The reviews of the memory. There are none while nobody keeps what they leave to the user. */
export function createReviews(opening: WorkspaceOpening, store: RoutineStore) {
  const decisions = opening.services.health?.ports.decisions
  if (!decisions) return undefined
  const { folder: workspacePath, manifest, application } = opening
  const { workspaceId } = manifest
  const { memory, runtime } = application
  const { registry, capacity } = runtime
  return new RoutineReviews({
    ...{ memory, store, decisions },
    changes: new ReviewChanges({ workspace: workspacePath, memory }),
    reviewer: new MemoryReviewRunner({ registry, capacity, workspaceId, workspacePath }),
    apply: (operations, options) => applyProposals(memory, operations, options),
  })
}
