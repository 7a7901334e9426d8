/*
 * Works out which built-in routines could run now and reports them to metrics. Candidates are the
 * enabled routines and those with a manual run waiting; they count if they are handled and not
 * paused. Without metrics nothing is read.
 */
import { BuiltInRoutines } from '../../shared/routines/BuiltInRoutines.ts'
import type { Scheduling } from './Scheduling.ts'
import { waitingRuns } from './waitingRuns.ts'
import { isPaused } from './waits.ts'

/** Notes what could run by now: how reliable the routines are is measured by it. */
export async function observeRunnable(scheduling: Scheduling) {
  const { metrics, settings, setup, execution, store, workspaceId } = scheduling
  if (!metrics) return
  const policy = await scheduling.policy()
  const preferences = await settings.read()
  const waiting = waitingRuns(await store.activeOccurrences(workspaceId), scheduling)
  // A manual run makes its routine wanted even while the routine is disabled.
  const wanted = new Set([
    ...preferences.filter(({ enabled }) => enabled).map(({ routineId }) => routineId),
    ...waiting
      .filter(({ trigger }) => trigger === 'manual')
      .flatMap(({ routineIds }) => routineIds),
  ])
  const runnable = BuiltInRoutines.map(({ id }) => id).filter(
    (id) => wanted.has(id) && execution.handles(id) && !isPaused({ routineIds: [id] }, policy),
  )
  // Runs of a paused setup journey are passed on singly, because runnable names whole routines and
  // can't leave out one run.
  await metrics.observe({
    runnable,
    excludedOccurrences: waiting.filter((run) => run.setup && setup?.isPaused(run.setup.journeyId)),
  })
}
