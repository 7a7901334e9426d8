import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { isActiveOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import { giveWorkUp } from '../recovery/endWork.ts'
import { remember } from '../recovery/remember.ts'
import type { RecoveryContext } from './RecoveryContext.ts'
import { readEndedRun } from './readEndedRun.ts'

/**
 * Whether the next run of a routine does all that a run would have done that failed before it had its
 * AI account. A retry beside it would do everything twice.
 */
function makesUpFor(next: RoutineOccurrence, failed: RoutineOccurrence) {
  const [own, other] = [failed, next].map(({ requestedProfile }) => requestedProfile)
  return (
    next.occurrenceId !== failed.occurrenceId &&
    isWhole(next) &&
    isUnbegun(failed) &&
    failed.routineIds.every((routineId) => next.routineIds.includes(routineId)) &&
    own?.providerId === other?.providerId &&
    own?.connectionId === other?.connectionId &&
    (!own?.accountScope || own.accountScope === other?.accountScope)
  )
}

function isUnbegun(run: RoutineOccurrence) {
  return isWhole(run) && run.stepReceipts.every(({ counts }) => counts.runtimePreparation === 1)
}

function isWhole({ targetIds, retry, setup, historyRange, maintenanceRefresh }: RoutineOccurrence) {
  return !targetIds.length && !retry && !setup && !historyRange && !maintenanceRefresh
}

/** Whether a run is waiting that makes a retry needless. */
export async function hasSuccessor({ store }: RecoveryContext, failed: RoutineOccurrence) {
  if (!isUnbegun(failed)) return false
  const active = await store.activeOccurrences(failed.workspaceId)
  return active.some((run) => isActiveOccurrence(run) && makesUpFor(run, failed))
}

/**
 * Ends the works of runs that never had their AI account, once a later run has done the same. Their
 * notices would stay: they tell of a run without an account, and the later one had its own.
 */
export async function endUnbegunWorks(context: RecoveryContext, works: WorkRecord[]) {
  const { store } = context
  const stuck = works.filter(
    ({ stage, effectSummary, checkpoint }) =>
      stage === 'acquisition' &&
      effectSummary.count === 0 &&
      (checkpoint.runtimePreparation === 'pending' ||
        checkpoint.runtimePreparationFailure === true ||
        // A retry that had its account may have failed for another reason since.
        checkpoint.recoveryTarget === null),
  )
  if (!stuck.length) return
  const completed = (await store.latestResults()).filter(({ state }) => state === 'completed')
  const readRun = remember((occurrenceId) =>
    readEndedRun(store, { workspaceId: works[0]!.workspaceId, checkpoint: { occurrenceId } }),
  )
  for (const work of stuck) {
    const { sourceOccurrenceId, occurrenceId } = work.checkpoint
    const last = await readRun(String(sourceOccurrenceId ?? occurrenceId))
    let failed = last
    while (failed?.retry) failed = await readRun(failed.retry.sourceOccurrenceId)
    const isDone = completed.some(
      (run) =>
        last && failed && makesUpFor(run, failed) && isLater(run.startedAt, last.completedAt),
    )
    if (isDone) await giveWorkUp(context, work, 'superseded')
  }
}

function isLater(time: string | null, other: string | null) {
  return time !== null && other !== null && Date.parse(time) > Date.parse(other)
}
