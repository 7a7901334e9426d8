import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { Failure } from './findFailure.ts'
import type { RecoveryContext } from './RecoveryContext.ts'

export interface FoundWork {
  id: string
  /** Null before the failure was planned for the first time. */
  work: WorkRecord | null
}

/**
 * The work that recovers a failure, with the id that it has or will get; nothing when it can't be
 * told. A retry that has failed goes on with the work that it was to recover.
 */
export async function findRecoveryWork(
  { store }: RecoveryContext,
  failure: Failure,
  /** Those of the run that has failed. */
  works: WorkRecord[],
): Promise<FoundWork | undefined> {
  const { issue, target, run } = failure
  const { retry } = run
  const isRetried =
    retry?.supervision !== undefined &&
    retry.stepId === issue.stepId &&
    (target === null ? retry.discovery === true : retry.targetIds.includes(target))
  if (isRetried) {
    const [work, another] = works.filter(
      ({ id, routineId, checkpoint }) =>
        retry.supervision!.workIds.includes(id) &&
        routineId === issue.routineId &&
        checkpoint.recoveryTarget === target &&
        checkpoint.stepId === issue.stepId,
    )
    return work && !another ? { id: work.id, work } : undefined
  }
  const id = recoveryWorkId(failure)
  const known = works.find((work) => work.id === id)
  return { id, work: known ?? (await store.readSupervision('work', id)) }
}

/** The same for the same failure, however often it is seen again. */
function recoveryWorkId({ issue, target, run, firstSeenAt }: Failure) {
  const { providerId, connectionId, accountScope } =
    run.requestedProfile ?? run.effectiveProfile ?? {}
  const identity = [issue.workspaceId, issue.id, target, firstSeenAt]
  return sha256Hex(
    JSON.stringify([...identity, providerId ?? null, connectionId ?? null, accountScope ?? null]),
  )
}
