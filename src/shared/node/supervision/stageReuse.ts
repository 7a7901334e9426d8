import type { RoutineOccurrence } from '../../records/routineOccurrence.ts'
import { routineProblemSchema, type StepReceipt } from '../../records/routineProgress.ts'
import { sourceAccessScopeKey } from '../../records/sources.ts'
import { accessScopeKey } from '../../routines/issueKeys.ts'
import { captureBatchSettled, publishedCaptureSettled } from './captureProofs.ts'
import { coversRecovery, isRecoverable } from './recoveryScope.ts'
import {
  isOpenStageOriginWork,
  type StageOrigin,
  sameAccountWorkIdentity,
  sameWorkIdentity,
  stageOriginSchema,
} from './workIdentity.ts'
import { canGoOn, type WorkRecord } from './workRecord.ts'

/**
 * The earlier works whose saved values a supervised retry may use again, as the works that it
 * recovers name them.
 */
export function reusableStageOrigins(
  owner: WorkRecord,
  run: RoutineOccurrence,
  source: RoutineOccurrence | null,
  recovered: WorkRecord[],
  kind: 'stage' | 'review' = 'stage',
): StageOrigin[] {
  const { retry } = run
  const strategy = retry?.supervision?.strategy
  const isReusable =
    source !== null &&
    source.workspaceId === owner.workspaceId &&
    source.routineIds.includes(owner.routineId) &&
    isRecoverable(source) &&
    strategy !== 'refresh-evidence' &&
    strategy !== 'rediscover-capabilities' &&
    accessScopeKey(run) === accessScopeKey(source)
  if (!retry?.supervision || !isReusable) return []
  const { workIds } = retry.supervision
  return recovered.flatMap((work) => {
    const isOfOwner =
      sameAccountWorkIdentity(owner, work) ||
      (kind === 'stage' && matchesSourceAccessRecovery(owner, work, source))
    const isRecovered =
      workIds.includes(work.id) &&
      isOfOwner &&
      canGoOn(work) &&
      work.checkpoint.sourceOccurrenceId === source.occurrenceId &&
      coversRecovery(retry, work)
    const { stageOrigin, reviewOrigin } = work.checkpoint
    const origin = stageOriginSchema.safeParse(kind === 'stage' ? stageOrigin : reviewOrigin).data
    return isRecovered && origin ? [origin] : []
  })
}

/** Whether a work may go on from a value that an earlier one has saved. */
export function canReuseStageSnapshot(
  current: WorkRecord,
  source: RoutineOccurrence,
  originWork: WorkRecord,
  origin: StageOrigin,
  purpose: 'acquisition' | 'analysis' = 'analysis',
) {
  const recoversAccess =
    current.checkpoint.sourceOccurrenceId === source.occurrenceId &&
    canGoOn(current) &&
    matchesSourceAccessRecovery(originWork, current, source)
  return (
    isOpenStageOriginWork(source, originWork, origin) &&
    (sameAccountWorkIdentity(current, originWork) || recoversAccess) &&
    (captureBatchSettled(originWork, source) ||
      (purpose === 'acquisition' && publishedCaptureSettled(originWork, source)) ||
      hasChangedNothing(originWork))
  )
}

/**
 * Whether a task capture for one account recovers what a capture of all accounts could not read
 * there: the one case in which works of different accounts share their values.
 */
export function matchesSourceAccessRecovery(
  owner: WorkRecord,
  recovery: WorkRecord,
  { stepReceipts }: RoutineOccurrence,
) {
  const { recoveryProblem, recoveryTarget, stepId } = recovery.checkpoint
  const access = routineProblemSchema.safeParse(recoveryProblem).data?.sourceAccess
  return (
    owner.routineId === 'task-capture' &&
    stepId === 'task-capture' &&
    owner.accountKey === null &&
    recovery.accountKey !== null &&
    sameWorkIdentity(owner, recovery) &&
    access?.providerId === recovery.providerId &&
    access.accountId === recovery.accountKey &&
    stepReceipts.some((receipt) => {
      const failed = failedAccess(receipt, recoveryTarget)
      return failed && sourceAccessScopeKey(failed) === sourceAccessScopeKey(access)
    })
  )
}

/** The source access on which a task capture failed, for one target or as a whole. */
function failedAccess(
  { stepId, outcome, failedTargetIds, targetProblems, problem }: StepReceipt,
  target: unknown,
) {
  if (stepId !== 'task-capture' || !['failed', 'blocked', 'partial'].includes(outcome)) return
  if (target === null) return failedTargetIds.length ? undefined : problem?.sourceAccess
  if (typeof target !== 'string' || !failedTargetIds.includes(target)) return
  return (targetProblems?.[target] ?? problem)?.sourceAccess
}

/** Whether a work ended before it published or changed anything. */
function hasChangedNothing({ stage, effect, effectSummary, checkpoint }: WorkRecord) {
  return (
    (stage === 'acquisition' ||
      stage === 'analysis' ||
      (stage === 'verification' && effect === 'read-only')) &&
    effect !== 'external-mutation' &&
    effectSummary.count === 0 &&
    !checkpoint.publication
  )
}
