/*
 * Runs the weekly review through a real scheduler with a reviewer that always fails one note, and
 * checks that the retry of that note leaves the saved place of the review alone. Two ordinary runs
 * move the cursor, then a retry of the first run must end as partial without moving it.
 */
import { expect, test } from 'vitest'
import { makeMaintenanceResult } from '../../../../test/support/makeMaintenanceResult.ts'
import { openRecovery } from '../../../../test/support/openRecovery.ts'
import type { MemoryReviewer } from './MemoryReviewer.ts'
import type { ReviewChanges } from './ReviewChanges.ts'
import type { ReviewDecisions } from './ReviewDecisions.ts'
import { RoutineReviews } from './RoutineReviews.ts'

const second = 1000
const routineId = 'memory-reconcile-weekly'

const unclear = 'Notes/000.md'

/** Judges all but one of the documents. */
const reviewer: MemoryReviewer = {
  review: async ({ documents, profile }) => ({
    judgments: documents
      .filter(({ path }) => path !== unclear)
      .map(({ id, revision }) => ({
        targetDocumentId: id,
        targetRevision: revision,
        supportingDocumentIds: [],
        judgment: 'no-evidence',
        rationale: 'Nothing says so.',
        confidence: 'low',
        findingFingerprint: null,
        recommendation: null,
        operations: [],
        readExpectations: [],
      })),
    failures: documents
      .filter(({ path }) => path === unclear)
      .map(({ id: targetId }) => {
        // One failure is enough to make the whole review partial, even though the other notes of
        // the batch were judged.
        return { targetId, code: 'invalid-structured-output', observedAt: '2030-05-01T08:00:00Z' }
      }),
    pendingTargetIds: [],
    connectorReads: 0,
    effectiveProfile: profile,
    fallbackReason: null,
    issueCode: null,
    partialReason: null,
  }),
}

test('the retry of a document that nobody can judge keeps no other from its turn', async () => {
  const names = Array.from({ length: 120 }, (_, index) => String(index).padStart(3, '0'))
  const opened = await openRecovery({
    documents: Object.fromEntries(names.map((name) => [`Notes/${name}.md`, `Note ${name}`])),
    maintenance: { maintain: async () => makeMaintenanceResult({}) },
    reviews: { review: (ongoing, routine) => reviews.review(ongoing, routine) },
  })
  const { memory, store, scheduler, clock } = opened
  // The callback above names this constant before it exists. That works because it is only called
  // once the scheduler runs, which must therefore start after this.
  const reviews: RoutineReviews = new RoutineReviews({
    memory,
    store,
    reviewer,
    // Not reached here: the judgments carry no operations, so there is nothing to apply or to ask
    // the user.
    apply: async () => [],
    decisions: { recordBatch: async () => [] } as unknown as ReviewDecisions,
    changes: { findTakenBack: async () => () => false } as unknown as ReviewChanges,
    openFindings: async () => [],
  })
  scheduler.start()
  const place = () => store.readCursor('workspace-1', routineId)
  const first = await scheduler.runNow(routineId)
  await clock.advance(second)
  await scheduler.runNow(routineId)
  await clock.advance(second)
  // The place lies short of the 120 notes, so a cursor moved by the retry would show below.
  expect(await place()).toBe(100)

  const { occurrenceId } = await scheduler.retry(first.occurrenceId)
  await clock.advance(second)
  expect(await store.occurrence(occurrenceId)).toMatchObject({ state: 'partial' })
  expect(await place()).toBe(100)
})
