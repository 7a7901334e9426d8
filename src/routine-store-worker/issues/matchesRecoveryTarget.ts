/*
 * Compares two runs by rebuilding the issue of each and checking that both name the work's
 * recovery target. Cheap checks on the work, the runs and their access scope come first; any of
 * them that fails ends in false.
 */
import { canGoOn, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { sourceAccessScopeKey } from '../../shared/records/sources.ts'
import { buildRoutineIssues } from '../../shared/routines/buildRoutineIssues.ts'
import { accessScopeKey } from '../../shared/routines/issueKeys.ts'
import { sourceAccessOf } from './issueTargets.ts'

/**
 * Whether what was settled for a notice of another run is also what a work recovers: the same target,
 * failed in the same step, with the same access to the same source.
 */
export function matchesRecoveryTarget(
  work: WorkRecord,
  source: RoutineOccurrence | null,
  settled: RoutineOccurrence | null,
  settledIssueId: string,
) {
  const { issueId, recoveryTarget, stepId } = work.checkpoint
  if (typeof recoveryTarget !== 'string' || !canGoOn(work) || !source || !settled) return false
  const isAbandoned = source.state === 'cancelled' || source.state === 'skipped'
  // A source that was cancelled or skipped never matches, while the settled run is not tested for
  // this.
  if (isAbandoned || ![source, settled].every((run) => isRunOf(work, run))) return false
  if (accessScopeKey(source) !== accessScopeKey(settled)) return false

  // Each issue is rebuilt from its one run alone. The result is undefined when that run no longer
  // yields the id, or its issue does not list the target.
  const failedAccess = (run: RoutineOccurrence, id: unknown) => {
    const issue = buildRoutineIssues([run], work.workspaceId).find((issue) => issue.id === id)
    if (!issue?.targetIds.includes(recoveryTarget)) return undefined
    return { issue, key: sourceAccessScopeKey(sourceAccessOf(issue, recoveryTarget)) }
  }
  const failed = failedAccess(source, issueId)
  const other = failedAccess(settled, settledIssueId)
  return (
    failed !== undefined &&
    other !== undefined &&
    other.issue.routineId === work.routineId &&
    other.issue.stepId === stepId &&
    other.key === failed.key
  )
}

/**
 * A run without a generation counts as generation 0, so it matches only a work of generation 0.
 */
function isRunOf(work: WorkRecord, { workspaceId, routineIds, generation = 0 }: RoutineOccurrence) {
  return (
    workspaceId === work.workspaceId &&
    routineIds.includes(work.routineId) &&
    generation === work.generation
  )
}
