/*
 * Checks the two ways in which repairRecoveryEvidence settles notices: by documents that are gone
 * from memory, and by a later check that found no failed repair left. Both tests start from one
 * notice and one set of dependencies and override just what the case needs.
 */
import { expect, test } from 'vitest'
import { indexedDocument } from '../../../test/support/memoryDocument.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import { repairRecoveryEvidence } from './repairRecoveryEvidence.ts'

const notice: RoutineIssue = {
  id: 'notice',
  workspaceId: 'harbor',
  routineId: 'memory-tidy-daily',
  occurrenceId: 'run',
  stepId: 'maintenance-checkpoint',
  code: 'repair-failed',
  summary: 'A repair failed.',
  targetIds: [],
  retryable: true,
  occurrenceCount: 1,
  recovering: false,
  firstSeenAt: '2030-05-01T08:00:00Z',
  lastSeenAt: '2030-05-01T08:00:00Z',
  automaticRetryAt: null,
}

/**
 * By default there is no tidy to ask, so no repair notice can settle, and memory holds the single
 * document 'here'.
 */
const needs = {
  tidy: () => undefined,
  memory: { snapshot: () => [indexedDocument('Notes/Here.md', '---\nid: here\n---\n')] },
  clock: { now: () => new Date('2030-05-02T08:00:00Z') },
}

test('nobody tries again to judge a document that the user has deleted', async () => {
  const review: RoutineIssue = {
    ...notice,
    routineId: 'memory-reconcile-weekly',
    targetIds: ['here', 'gone'],
  }
  const settled = (given: Partial<typeof needs>) =>
    repairRecoveryEvidence({ ...needs, ...given }).completedTargets([review], [])
  expect(await settled({})).toMatchObject([{ issueId: 'notice', targetId: 'gone' }])
  // An empty snapshot settles nothing, although neither target is in it: it is no proof that the
  // documents were deleted.
  expect(await settled({ memory: { snapshot: () => [] } })).toEqual([])
})

// The notice was last seen at 08:00. A check at 09:00 settles it if nothing remains, while one at
// 07:00 can't speak for a later failure.
test.each([
  { name: 'all are made good', verifiedAt: '2030-05-01T09:00:00Z', remaining: 0, settled: 1 },
  { name: 'one is left', verifiedAt: '2030-05-01T09:00:00Z', remaining: 1, settled: 0 },
  { name: 'the check came before', verifiedAt: '2030-05-01T07:00:00Z', remaining: 0, settled: 0 },
])('a notice of failed repairs when $name', async ({ verifiedAt, remaining, settled }) => {
  const evidence = repairRecoveryEvidence({
    ...needs,
    tidy: () => ({ repairRecovery: async () => ({ verifiedAt, remaining }) }),
  })
  // Differs from the notice in its code alone, and so must stay unsettled in each case.
  const other: RoutineIssue = { ...notice, id: 'other', code: 'operation-failed' }
  expect(await evidence.completedTargets([notice, other], [])).toEqual(
    settled
      ? [{ workspaceId: 'harbor', issueId: 'notice', targetId: null, completedAt: verifiedAt }]
      : [],
  )
})
