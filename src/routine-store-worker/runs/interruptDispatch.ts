import {
  type DispatchInterruption,
  dispatchInterruptionSchema,
} from '../../shared/node/routineStore/dispatchInterruption.ts'
import { hasEnded, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { hasFencedWork, linkedWorks } from '../work/linkedWorks.ts'
import { requeueInterruptedTurn } from './requeueInterruptedTurn.ts'
import { saveOccurrence } from './saveOccurrence.ts'

/** Takes a run and its works out of a turn that has stopped; answers null when it is in another one. */
export function interruptDispatch(database: RoutineDatabase, given: DispatchInterruption) {
  const interruption = dispatchInterruptionSchema.parse(given)
  const { workspaceId, occurrenceId } = interruption
  const interrupted = database.transaction(() => {
    const run = database.readTrackedRun(occurrenceId)
    if (!run || !matchesInterruption(run, interruption)) return false
    const next = requeueInterruptedTurn(run, interruption, unsettledRoutines(database, run))
    saveOccurrence(database, next)
    if (next.state === 'cancelled') return next
    // Read anew: the save may have noted in them that the user stepped in.
    for (const work of linkedWorks(database, workspaceId, occurrenceId)) {
      if (!hasEnded(work)) {
        database.supervision.save('work', settleInterruptedWork(work, next, interruption))
      }
    }
    return next
  })
  return interrupted || null
}

function matchesInterruption(
  run: RoutineOccurrence,
  { workspaceId, generation, turn, reason, failures }: DispatchInterruption,
) {
  const { routineIds, state, dispatch } = run
  const failed = Object.keys(failures ?? {})
  const namesAll =
    routineIds.every((id) => failed.includes(id)) && failed.length === new Set(routineIds).size
  if (run.workspaceId !== workspaceId || (run.generation ?? 0) !== generation) return false
  if (failures && !namesAll) return false
  const currentTurn = dispatch?.turn ?? 0
  if (reason !== 'user-cancelled') return currentTurn === turn
  // The user means the run, whichever turn it is in by now.
  const isOver = state === 'completed' || state === 'cancelled' || state === 'skipped'
  return !isOver && currentTurn >= turn
}

/** The routines that may have changed something of which nobody knows yet whether it was done. */
function unsettledRoutines(
  database: RoutineDatabase,
  { workspaceId, occurrenceId, routineIds }: RoutineOccurrence,
): Set<RoutineId> {
  const unsettled = linkedWorks(database, workspaceId, occurrenceId).filter(mayHaveUnsettledEffects)
  // A work that can't be read may have changed anything, for whichever routine it was.
  const isAny = hasFencedWork(database, workspaceId, occurrenceId)
  return new Set(isAny ? routineIds : unsettled.map(({ routineId }) => routineId))
}

function mayHaveUnsettledEffects({ effect, effectSummary }: WorkRecord) {
  return effect === 'external-mutation' || effectSummary.unsettled > 0
}

/** The new token and epoch make everything fail that the stopped turn still tries to write. */
function settleInterruptedWork(
  work: WorkRecord,
  { state, dispatch }: RoutineOccurrence,
  { fenceToken }: DispatchInterruption,
): WorkRecord {
  const next = state === 'queued' ? 'pending' : 'waiting'
  return {
    ...work,
    revision: work.revision + 1,
    state: mayHaveUnsettledEffects(work) ? 'reconcile' : next,
    checkpoint: {
      ...work.checkpoint,
      dispatchTurn: dispatch?.turn,
      executionToken: fenceToken,
      effectEpoch: Number(work.checkpoint.effectEpoch ?? 0) + 1,
    },
  }
}
