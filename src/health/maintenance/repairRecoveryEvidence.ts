import type { IssueEvidence } from '../../routines/store/IssueReader.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import { isMemoryReview } from '../../shared/records/routines.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { MemoryTidy } from '../tidy/MemoryTidy.ts'

interface Needs {
  tidy(): Pick<MemoryTidy, 'repairRecovery'> | undefined
  memory: Pick<MemoryRepository, 'snapshot'>
  clock: Pick<SystemClock, 'now'>
}

/**
 * Settles notices of failed repairs once a later check has found all of them made good, and what no
 * review can judge any more because the memory no longer has it.
 */
export function repairRecoveryEvidence({
  tidy,
  memory,
  clock,
}: Needs): NonNullable<IssueEvidence['recoveryEvidence']> {
  const settleRepairs = async (issues: RoutineIssue[]) => {
    const failed = issues.filter(
      ({ stepId, code, targetIds }) =>
        stepId === 'maintenance-checkpoint' && code === 'repair-failed' && !targetIds.length,
    )
    const recovery = failed.length ? await tidy()?.repairRecovery() : undefined
    if (!recovery || recovery.remaining) return []
    const { verifiedAt: completedAt } = recovery
    return failed
      .filter(({ lastSeenAt }) => Date.parse(lastSeenAt) < Date.parse(completedAt))
      .map(({ workspaceId, id: issueId }) => {
        return { workspaceId, issueId, targetId: null, completedAt }
      })
  }
  const settleDeleted = (issues: RoutineIssue[]) => {
    const reviews = issues.filter(({ routineId }) => isMemoryReview(routineId))
    const known = new Set(reviews.length ? memory.snapshot().map(({ id }) => id) : [])
    // Without its folder the memory has nothing at all, and nothing is known.
    if (!known.size) return []
    const completedAt = clock.now().toISOString()
    return reviews.flatMap(({ workspaceId, id: issueId, targetIds }) =>
      targetIds
        .filter((id) => !known.has(id))
        .map((targetId) => {
          return { workspaceId, issueId, targetId, completedAt }
        }),
    )
  }
  return {
    completedTargets: async (issues) => [
      ...(await settleRepairs(issues)),
      ...settleDeleted(issues),
    ],
  }
}
