import { ProductError } from '../errors/ProductError.ts'
import type { RoutineContinuation } from './routineProgress.ts'
import { isMemoryReview, type RoutineId } from './routines.ts'

/** The fields of a run that tell where its weekly or monthly memory review stands. */
interface ReviewedOccurrence {
  routineIds: RoutineId[]
  targetIds: string[]
  continuation?: RoutineContinuation
  reviewCheckpoints?: Partial<Record<RoutineId, { connectorReads?: number }>>
}

export const reviewScopeChanged = 'Memory review continuation scope changed.'

/**
 * A memory review that yielded may only go on with documents that its run was admitted for.
 * Runs without such a continuation always pass.
 */
export function checkReviewContinuationScope(occurrence: ReviewedOccurrence) {
  const continuation = memoryReviewOf(occurrence)
  if (!continuation) return true

  const targets = new Set(occurrence.targetIds)
  const pending = new Set(continuation.targetIds)
  const failures = continuation.targetOutcomes ?? []
  const failed = new Set(failures.map(({ targetId }) => targetId))
  return (
    isMemoryReview(reviewRoutineOf(occurrence, continuation)) &&
    targets.size > 0 &&
    targets.size === occurrence.targetIds.length &&
    pending.size > 0 &&
    pending.size === continuation.targetIds.length &&
    failed.size === failures.length &&
    failures.every(({ outcome }) => outcome === 'failed') &&
    [...pending].every((id) => targets.has(id) && !failed.has(id)) &&
    [...failed].every((id) => targets.has(id))
  )
}

/** The review that a run goes on with, or null. */
export function reviewContinuationOf(occurrence: ReviewedOccurrence) {
  if (!checkReviewContinuationScope(occurrence)) {
    throw new ProductError('validation-failed', reviewScopeChanged)
  }
  const continuation = memoryReviewOf(occurrence)
  const routineId = continuation && reviewRoutineOf(occurrence, continuation)
  if (!routineId) return null
  return {
    routineId,
    pendingTargetIds: continuation.targetIds,
    failures: continuation.targetOutcomes ?? [],
  }
}

/** The connector reads that a routine has spent, so that a run cannot pass its budget by yielding. */
export function reviewConnectorReads(occurrence: ReviewedOccurrence, routineId: RoutineId) {
  const saved = occurrence.reviewCheckpoints?.[routineId]?.connectorReads ?? 0
  if (reviewContinuationOf(occurrence)?.routineId !== routineId) return saved
  return Math.max(saved, occurrence.continuation?.counts.connectorReads ?? 0)
}

function memoryReviewOf({ continuation }: ReviewedOccurrence) {
  return continuation?.counts.reviewContinuation === 1 ? continuation : undefined
}

function reviewRoutineOf({ routineIds }: ReviewedOccurrence, { counts }: RoutineContinuation) {
  return routineIds[counts.reviewRoutineIndex ?? -1]
}
