/*
 * Tests when a memory review that yielded may go on, and how many connector reads count as spent
 * by then. A builder makes a run whose scope is accepted, and each refused case changes one part
 * of it. Refusal is checked in both forms, as a false result and as a thrown error.
 */
import { expect, test } from 'vitest'
import {
  checkReviewContinuationScope,
  reviewConnectorReads,
  reviewContinuationOf,
} from './reviewContinuation.ts'
import type { RoutineContinuation, TargetOutcome } from './routineProgress.ts'
import type { RoutineId } from './routines.ts'

/**
 * Belongs to target a, which the run covers but which is not pending by default; a target that is
 * both failed and pending is refused.
 */
const failure: TargetOutcome = {
  targetId: 'a',
  observedAt: '2030-05-01T09:00:00Z',
  outcome: 'failed',
  counts: {},
  problem: { code: 'timeout', summary: 'Late', resolution: 'Retry', action: 'retry' },
}

/**
 * The first argument replaces whole continuation fields, because it is spread last; the second
 * sets the counts and the run's own targets.
 */
function makeReview(
  continuation: Partial<RoutineContinuation> = {},
  { reviewContinuation = 1, routineIndex = 1, targetIds = ['a', 'b'] } = {},
) {
  // The 7 reads here exceed both saved checkpoints, 3 and 5, so a result shows which source it
  // came from.
  const counts = { reviewContinuation, reviewRoutineIndex: routineIndex, connectorReads: 7 }
  return {
    routineIds: ['calendar-refresh', 'memory-reconcile-weekly'] satisfies RoutineId[],
    targetIds,
    continuation: {
      targetIds: ['b'],
      targetOutcomes: [failure],
      counts,
      batch: 2,
      ...continuation,
    },
    reviewCheckpoints: {
      'memory-reconcile-weekly': { connectorReads: 3 },
      'memory-review-monthly': { connectorReads: 5 },
    },
  }
}

test('a review goes on with its pending documents and keeps count of its reads', () => {
  const review = makeReview()
  expect(reviewContinuationOf(review)).toEqual({
    routineId: 'memory-reconcile-weekly',
    pendingTargetIds: ['b'],
    failures: [failure],
  })
  expect(reviewConnectorReads(review, 'memory-reconcile-weekly')).toBe(7)
  // The continuation belongs to the weekly routine at index 1, so the monthly one gets its saved 5
  // and not the 7.
  expect(reviewConnectorReads(review, 'memory-review-monthly')).toBe(5)

  // Only a count of 1 marks a review continuation. With 2 the scope check passes although nothing
  // is pending, and the weekly reads fall back to the saved 3.
  const otherWork = makeReview({ targetIds: [] }, { reviewContinuation: 2 })
  expect(reviewContinuationOf(otherWork)).toBeNull()
  expect(reviewConnectorReads(otherWork, 'memory-reconcile-weekly')).toBe(3)
})

// Index 0 is the calendar routine and index 2 lies past the two listed. Repeated targets are
// noticed because a, b, b makes a set of 2 from a list of 3.
test.each([
  { name: 'routine that reviews nothing', review: makeReview({}, { routineIndex: 0 }) },
  { name: 'routine out of the list', review: makeReview({}, { routineIndex: 2 }) },
  { name: 'repeated targets', review: makeReview({}, { targetIds: ['a', 'b', 'b'] }) },
  { name: 'pending target from elsewhere', review: makeReview({ targetIds: ['c'] }) },
  { name: 'nothing pending', review: makeReview({ targetIds: [] }) },
  { name: 'pending target that failed', review: makeReview({ targetIds: ['a'] }) },
  {
    name: 'failure from elsewhere',
    review: makeReview({ targetOutcomes: [{ ...failure, targetId: 'c' }] }),
  },
  {
    name: 'completed target',
    review: makeReview({ targetOutcomes: [{ ...failure, outcome: 'completed', problem: null }] }),
  },
])('review scope is refused: $name', ({ review }) => {
  expect(checkReviewContinuationScope(review)).toBe(false)
  expect(() => reviewContinuationOf(review)).toThrow('Memory review continuation scope changed.')
})
