import { ProductError } from '../../shared/errors/ProductError.ts'
import { hasNoEffects, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { isActiveOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import { isEmptyCompletion, recordAttempt } from './recordAttempt.ts'
import { rootWorks } from './runWorks.ts'
import type { TurnContext } from './TurnContext.ts'

export interface RunSource {
  occurrence(occurrenceId: string): Promise<RoutineOccurrence | null>
}

/** Settles works whose run has ended while nobody could record it: the application was closed. */
export async function reconcileCompletedRoots(
  context: TurnContext,
  workspaceId: string,
  source: RunSource,
  pendingWork?: WorkRecord[],
) {
  const byRun = new Map<string, WorkRecord[]>()
  for (const work of rootWorks(pendingWork ?? (await context.store.pendingWork(workspaceId)))) {
    const { occurrenceId } = work.checkpoint
    if (typeof occurrenceId !== 'string') continue
    byRun.set(occurrenceId, [...(byRun.get(occurrenceId) ?? []), work])
  }
  for (const [occurrenceId, works] of byRun) {
    const run = await unless('uncertain-outcome', () => source.occurrence(occurrenceId))
    if (run?.workspaceId !== workspaceId || isActiveOccurrence(run)) continue
    if (isRecordable(run, works)) await unless('cancelled', () => recordAttempt(context, run))
  }
}

/** Whether an ended run says all that its works need to be settled. */
function isRecordable(run: RoutineOccurrence, works: WorkRecord[]) {
  const isStopped = run.state === 'skipped' || run.state === 'cancelled'
  if ((isStopped || isEmptyCompletion(run)) && works.every(hasNoEffects)) return true
  return run.stepReceipts.some(({ verification }) =>
    works.some(
      ({ id, generation }) =>
        verification?.status === 'verified' &&
        verification.workId === id &&
        verification.generation === generation,
    ),
  )
}

/** One run that can't be read or has changed meanwhile must not keep the others waiting. */
async function unless<T>(code: ProductError['code'], work: () => Promise<T>) {
  try {
    return await work()
  } catch (failure) {
    if (failure instanceof ProductError && failure.code === code) return null
    throw failure
  }
}
