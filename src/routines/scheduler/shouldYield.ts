/*
 * Tells a turn under way whether to make room. The running run is compared as if it had just
 * queued again, and a waiting run counts only if it goes first and nothing keeps it from starting.
 */
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { requeueDispatch } from '../../shared/routines/dispatchTurns.ts'
import { compareDispatchOrder } from '../schedule/compareDispatchOrder.ts'
import type { Scheduling } from './Scheduling.ts'
import { waitingRuns } from './waitingRuns.ts'
import { isHeldBack, readCircumstances, waitOf } from './waits.ts'

/** Whether another run could start now that would come before the running one, if that queued again. */
export async function shouldYield(scheduling: Scheduling, running: RoutineOccurrence) {
  if (scheduling.mode !== 'working') return true
  const active = await scheduling.store.activeOccurrences(running.workspaceId)
  const circumstances = await readCircumstances(scheduling)
  const { now } = circumstances
  // This copy serves the comparison and isn't recorded here.
  const requeued = requeueDispatch(running, now)
  return waitingRuns(active, scheduling).some(
    (run) =>
      compareDispatchOrder(run, requeued, now) < 0 &&
      !run.dispatch?.dependencyWait &&
      !isHeldBack(run, circumstances) &&
      !waitOf(run, circumstances),
  )
}
