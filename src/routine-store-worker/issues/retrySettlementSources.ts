/*
 * Builds altered copies of a supervised retry, which settleFromRun then settles by like runs of
 * their own. For each work the retry names, the work's runtime binding must fit the retry, one of
 * the given issues must be the one it recovers, and the retry's receipts must prove the recovery.
 * A work that fails any of these adds no copy, and the run passed in is left unchanged.
 */
import { sameWorkIdentity, usesRunProfile } from '../../shared/node/supervision/workIdentity.ts'
import { canGoOn, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import type { StepReceipt } from '../../shared/records/routineProgress.ts'
import { runtimeBindingSchema } from '../../shared/records/runProfiles.ts'
import { hasResults } from '../../shared/routines/IssueEntries.ts'
import { accessScopeKey } from '../../shared/routines/issueKeys.ts'

/**
 * A supervised retry as if it had run with the access of the run that failed, once for each work that
 * it recovers. It was bound to an AI account while that run was still looking for one, so without this
 * it would prove nothing for the issues of that run.
 */
export function retrySettlementSources(
  run: RoutineOccurrence,
  works: WorkRecord[],
  issues: RoutineIssue[],
): RoutineOccurrence[] {
  // Without supervision or results there is nothing to prove, so the list is empty.
  if (!run.retry?.supervision || !hasResults(run.state)) return []
  const { workIds } = run.retry.supervision
  return works
    .filter((work) => workIds.includes(work.id))
    .flatMap((work) => withAccessOfSource(run, work, works, issues) ?? [])
}

function withAccessOfSource(
  run: RoutineOccurrence,
  work: WorkRecord,
  works: WorkRecord[],
  issues: RoutineIssue[],
): RoutineOccurrence | null {
  const binding = runtimeBindingSchema.safeParse(work.checkpoint.runtimeBinding).data
  if (!binding?.recoverySource || !run.requestedProfile) return null
  const { recoverySource: source, selection, profile } = binding
  // The binding must name this work, its selection must have no account scope yet, and both the
  // bound and the requested profile must be the ones the work uses.
  const isBoundAlike =
    source.workIds.includes(work.id) &&
    !selection.accountScope &&
    usesRunProfile(work, profile) &&
    usesRunProfile(work, run.requestedProfile)
  if (!isBoundAlike || work.workspaceId !== run.workspaceId || !canGoOn(work)) return null
  // The failed run may be the issue's own occurrence or one listed under the recovery of a single
  // target.
  if (!issues.some((issue) => isRecoveredBy(issue, work, source.occurrenceId))) return null

  // Two works are involved: the one being recovered, and the retry's own with the same identity,
  // whose id and generation the receipts must carry.
  const own = works.find((other) => isOwnWork(run, other) && sameWorkIdentity(other, work))
  const stepReceipts = own
    ? run.stepReceipts.filter((receipt) => provesRecovery(receipt, work, own))
    : []
  // The selection replaces the requested profile and the effective one is cleared, so that the
  // copy does not carry the access the retry really ran with.
  const recovered: RoutineOccurrence = {
    ...run,
    requestedProfile: selection,
    effectiveProfile: null,
    stepReceipts,
  }
  // The copy counts only if its access scope comes out equal to the one recorded for the failed
  // run.
  return stepReceipts.length && accessScopeKey(recovered) === source.scope ? recovered : null
}

function isRecoveredBy(issue: RoutineIssue, { checkpoint, routineId }: WorkRecord, source: string) {
  const { id, occurrenceId, targetRecovery = {} } = issue
  return (
    id === checkpoint.issueId &&
    issue.routineId === routineId &&
    (occurrenceId === source ||
      Object.values(targetRecovery).some(({ occurrenceIds }) => occurrenceIds.includes(source)))
  )
}

/** Whether a work was admitted for the retry itself. */
function isOwnWork(
  { occurrenceId, generation = 0 }: RoutineOccurrence,
  { checkpoint, generation: own }: WorkRecord,
) {
  // A work with a recovery target, even null, recovers another run and is not the retry's own.
  return (
    checkpoint.occurrenceId === occurrenceId &&
    checkpoint.recoveryTarget === undefined &&
    own === generation
  )
}

function provesRecovery(
  receipt: StepReceipt,
  { checkpoint, routineId }: WorkRecord,
  own: WorkRecord,
) {
  const { verification, stepId, completedTargetIds, failedTargetIds } = receipt
  const { recoveryTarget } = checkpoint
  const isVerified =
    verification?.status === 'verified' &&
    verification.workId === own.id &&
    verification.generation === own.generation
  // A checkpoint step of 'run' stands for the whole routine: for the routine memory-tidy-daily,
  // the receipt's step must be memory-tidy-daily.
  if (!isVerified || stepId !== (checkpoint.stepId === 'run' ? routineId : checkpoint.stepId)) {
    return false
  }
  // A null target asks only for the verified step; an undefined one proves nothing. A named target
  // must be completed and not also listed as failed.
  if (typeof recoveryTarget !== 'string') return recoveryTarget === null
  return completedTargetIds.includes(recoveryTarget) && !failedTargetIds.includes(recoveryTarget)
}
