import { expect, test } from 'vitest'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import { repairRecoveryEvidence } from './repairRecoveryEvidence.ts'

const notice: RoutineIssue = {
  ...{ id: 'notice', workspaceId: 'harbor', routineId: 'memory-tidy-daily', occurrenceId: 'run' },
  ...{ stepId: 'maintenance-checkpoint', code: 'repair-failed', summary: 'A repair failed.' },
  ...{ targetIds: [], retryable: true, occurrenceCount: 1, recovering: false },
  ...{ firstSeenAt: '2030-05-01T08:00:00Z', lastSeenAt: '2030-05-01T08:00:00Z' },
  automaticRetryAt: null,
}

test.each([
  { name: 'all are made good', verifiedAt: '2030-05-01T09:00:00Z', remaining: 0, settled: 1 },
  { name: 'one is left', verifiedAt: '2030-05-01T09:00:00Z', remaining: 1, settled: 0 },
  { name: 'the check came before', verifiedAt: '2030-05-01T07:00:00Z', remaining: 0, settled: 0 },
])('a notice of failed repairs when $name', async ({ verifiedAt, remaining, settled }) => {
  const evidence = repairRecoveryEvidence(() => ({
    repairRecovery: async () => ({ verifiedAt, remaining }),
  }))
  const other: RoutineIssue = { ...notice, id: 'other', code: 'operation-failed' }
  expect(await evidence.completedTargets([notice, other], [])).toEqual(
    settled
      ? [{ workspaceId: 'harbor', issueId: 'notice', targetId: null, completedAt: verifiedAt }]
      : [],
  )
})
