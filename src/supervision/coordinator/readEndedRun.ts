import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { isActiveOccurrence } from '../../shared/routines/occurrenceAdmission.ts'

/** The run of a work once it has ended; nothing when it can't be proved, which must hold up no other. */
export async function readEndedRun(
  store: RoutineStore,
  { workspaceId, checkpoint }: Pick<WorkRecord, 'workspaceId' | 'checkpoint'>,
) {
  const { occurrenceId } = checkpoint
  if (typeof occurrenceId !== 'string') return undefined
  try {
    const run = await store.occurrence(occurrenceId)
    return run?.workspaceId === workspaceId && !isActiveOccurrence(run) ? run : undefined
  } catch (failure) {
    const isDamaged = failure instanceof ProductError && failure.code === 'uncertain-outcome'
    if (isDamaged && !failure.detail.routineStorageScope) return undefined
    throw failure
  }
}
