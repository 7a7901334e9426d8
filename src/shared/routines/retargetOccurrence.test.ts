/*
 * Checks what a run keeps when its targets change, starting from one shared run whose weekly
 * memory review is under way. The expected values are spread from that run, so whatever a case
 * doesn't override must come through as it was.
 */
import { expect, test } from 'vitest'
import { makeOccurrence } from '../../../test/support/routineRuns.ts'
import { retargetOccurrence } from './retargetOccurrence.ts'

const review = 'memory-reconcile-weekly'
/**
 * The checkpoint says 1 read and the continuation below says 7. The numbers differ so that a
 * result shows which of them it was taken from.
 */
const checkpoint = { occurrenceId: 'run-0', nextCursor: 4, connectorReads: 1, refreshId: 'run-9' }
const occurrence = makeOccurrence({
  routineIds: [review, 'memory-tidy-daily'],
  targetIds: ['a', 'b'],
  reviewCheckpoints: {
    [review]: checkpoint,
    'memory-tidy-daily': { occurrenceId: 'run-0', nextCursor: 2 },
  },
  continuation: {
    targetIds: ['b'],
    counts: { reviewContinuation: 1, reviewRoutineIndex: 0, connectorReads: 7 },
    batch: 2,
  },
})

test('the same targets in another order change nothing', () => {
  expect(retargetOccurrence(occurrence, ['b', 'a'], false)).toEqual({
    ...occurrence,
    targetIds: ['b', 'a'],
  })
})

test('a review of other targets begins anew with the reads that it has left', () => {
  const { continuation: _, ...expected } = occurrence
  expect(retargetOccurrence(occurrence, ['b'], false)).toEqual({
    ...expected,
    targetIds: ['b'],
    reviewCheckpoints: {
      ...occurrence.reviewCheckpoints,
      [review]: { ...checkpoint, connectorReads: 7 },
    },
  })
})

test('a reset review forgets whose place it took, not what it has spent', () => {
  // The checkpoint of 'memory-tidy-daily' is gone, since a reset rebuilds those of memory reviews
  // alone. The cursor stays at 4, `refreshId` is dropped, and the continuation remains because the
  // targets are the same.
  expect(retargetOccurrence(occurrence, ['a', 'b'], true)).toEqual({
    ...occurrence,
    reviewCheckpoints: { [review]: { occurrenceId: 'run-1', nextCursor: 4, connectorReads: 7 } },
  })
})
