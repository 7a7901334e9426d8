import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import { recordDigest } from '../../shared/node/supervision/recordDigest.ts'
import type { EffectIntent } from '../../shared/node/supervision/workEffects.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { StepReceipt } from '../../shared/records/routineProgress.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import { routineOfStep } from '../../shared/routines/stepReceipts.ts'
import { rootWorks } from '../turn/runWorks.ts'
import { hasSettledEffects } from './readEffects.ts'

/** What one routine of a run has done. */
export interface RunActivity {
  run: RoutineOccurrence
  routineId: RoutineId
  work: WorkRecord | undefined
  receipts: StepReceipt[]
  /** Another one as soon as the run or its work changes. */
  anchor: string
}

/** By default of the run's main routine. */
export async function readActivity(
  { store, workspaceId }: { store: RoutineStore; workspaceId: string },
  occurrenceId: string,
  wanted?: RoutineId,
): Promise<RunActivity> {
  const run = await store.occurrence(occurrenceId)
  const routineId = wanted ?? run?.routineIds[0]
  if (run?.workspaceId !== workspaceId || !routineId || !run.routineIds.includes(routineId)) {
    throw new ProductError('not-found', 'This routine history is unavailable.')
  }
  const works = rootWorks(await store.workForOccurrence(workspaceId, occurrenceId))
  const work = works.find((root) => root.routineId === routineId)
  const receipts = run.stepReceipts.filter(({ stepId }) => routineOfStep(run, stepId) === routineId)
  const { id = null, generation = null, revision = null } = work ?? {}
  const anchor = recordDigest([occurrenceId, routineId, id, generation, revision, receipts])
  return { run, routineId, work, receipts, anchor }
}

/** Whether nothing works on a run any more. */
function hasEndedWell({ state }: WorkRecord) {
  return state === 'complete' || state === 'superseded'
}

/**
 * Whether what a run has done is in the user's hands alone. Its changes are so once they are settled,
 * though the run may still wait for something that has failed, and do so for ever.
 */
export const isLeftToUser = {
  changes: (work: WorkRecord) =>
    hasEndedWell(work) || (work.state === 'waiting' && hasSettledEffects(work)),
  recovery: hasEndedWell,
}

/** Whether a change was made and stays, so that the user may undo it. */
export function isKept({ retainUndo, effect: { phase } }: EffectIntent) {
  return retainUndo && (phase === 'committed' || phase === 'reconciled')
}
