import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { hasEnded, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { AccessInspector } from '../recovery/AccessInspector.ts'
import type { Failure } from './findFailure.ts'
import { isObsolete } from './isObsolete.ts'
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
  { store, access }: RecoveryContext,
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
  let id = recoveryWorkId(failure)
  for (;;) {
    const known = works.find((work) => work.id === id)
    const work = known ?? (await store.readSupervision('work', id))
    const isOutlived = work && hasEndedBefore(work, run)
    if (!isOutlived || (await isStillObsolete(access, work))) return { id, work }
    // The user has stopped it, or taken access away for a while: what fails since needs another one.
    id = sha256Hex(JSON.stringify([id, work.settledAt]))
  }
}

function hasEndedBefore(work: WorkRecord, { startedAt }: RoutineOccurrence) {
  const { settledAt } = work
  if (!hasEnded(work) || !settledAt || !startedAt) return false
  return Date.parse(settledAt) < Date.parse(startedAt)
}

/** Also when nobody can tell: the notices are shown without the list of accounts too. */
async function isStillObsolete(access: AccessInspector, work: WorkRecord) {
  const inspection = await access.inspect(work).catch(() => null)
  return !inspection || isObsolete(work, inspection)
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
