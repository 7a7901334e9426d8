/*
 * Builds a copy of a run for a new list of targets. The same targets in another order change
 * nothing else, but other targets end a review that is under way, and its continuation is dropped.
 * In that case, or on a reset, the checkpoints of the memory reviews are written anew with the
 * reads counted so far, so that beginning again does not give a review its reads back.
 */
import { reviewConnectorReads, reviewContinuationOf } from '../records/reviewContinuation.ts'
import type { RoutineOccurrence } from '../records/routineOccurrence.ts'
import { isMemoryReview, type RoutineId } from '../records/routines.ts'

/**
 * A run limited to other targets. Its memory reviews keep their place and the connector reads that
 * they have spent; a `reset` review reads its evidence again.
 */
export function retargetOccurrence(
  occurrence: RoutineOccurrence,
  targetIds: string[],
  reset: boolean,
): RoutineOccurrence {
  // Equal length and no old id missing mean the same targets in any order, as with ['a', 'b'] and
  // ['b', 'a']. This holds as long as neither list repeats an id.
  const isChanged =
    targetIds.length !== occurrence.targetIds.length ||
    occurrence.targetIds.some((id) => !targetIds.includes(id))
  const endsReview = reviewContinuationOf(occurrence) !== null && isChanged
  const { continuation: _, ...withoutContinuation } = occurrence
  const retargeted = {
    ...(endsReview ? withoutContinuation : occurrence),
    targetIds: [...targetIds],
  }
  if (!endsReview && !reset) return retargeted

  // Without a reset, the checkpoints of routines that are not memory reviews are carried over; a
  // reset starts empty and leaves them out.
  const checkpoints = reset ? {} : { ...occurrence.reviewCheckpoints }
  for (const routineId of occurrence.routineIds.filter(isMemoryReview)) {
    checkpoints[routineId] = reviewCheckpoint(occurrence, routineId, reset)
  }
  return { ...retargeted, reviewCheckpoints: checkpoints }
}

function reviewCheckpoint(occurrence: RoutineOccurrence, routineId: RoutineId, reset: boolean) {
  const { occurrenceId, retry, reviewCheckpoints } = occurrence
  // A review without a checkpoint starts at cursor 0, in the name of the run that this one retries
  // or, if there is none, of this run itself.
  const { refreshId, ...saved } = reviewCheckpoints?.[routineId] ?? {
    occurrenceId: retry?.sourceOccurrenceId ?? occurrenceId,
    nextCursor: 0,
  }
  // The order matters: a reset puts the run's own id over the saved one and lets `refreshId` go,
  // and the counted reads replace the saved number, which may be behind, as 1 is behind 7 in the
  // test.
  return {
    ...saved,
    ...(reset ? { occurrenceId } : refreshId && { refreshId }),
    connectorReads: reviewConnectorReads(occurrence, routineId),
  }
}
