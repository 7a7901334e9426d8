import type { IssueEvidence } from '../../routines/store/IssueReader.ts'
import type { MemoryTidy } from '../tidy/MemoryTidy.ts'

/** Settles notices of failed repairs once a later check has found all of them made good. */
export function repairRecoveryEvidence(
  tidy: () => Pick<MemoryTidy, 'repairRecovery'> | undefined,
): NonNullable<IssueEvidence['recoveryEvidence']> {
  return {
    async completedTargets(issues) {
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
    },
  }
}
