/*
 * Takes one waiting run through the checks that decide whether it can start. Whether it is still
 * needed comes first, then saved work is attached, and only then are waits, account, profile and
 * failing dependencies looked at. Each step works on the run that the one before it answered, and
 * undefined from a check ends the path. The result is saved before it is handed back, also when it
 * only says what the run waits for.
 */
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { isLocalOnlyContinuation } from '../../shared/records/routines.ts'
import { newDispatch } from '../../shared/routines/dispatchTurns.ts'
import { checkRetry } from '../retries/checkRetry.ts'
import { correctQueueTime } from '../schedule/correctQueueTime.ts'
import { checkAccount } from './checkAccount.ts'
import { checkDemand } from './checkDemand.ts'
import { type Scheduling, saveChange } from './Scheduling.ts'
import { tellOfRun } from './tellOfRun.ts'
import { type Circumstances, isHeldBack, waitOf } from './waits.ts'

/** The run as it can start now, saved. Nothing when it has to wait, or isn't needed any more. */
export async function prepareRun(
  scheduling: Scheduling,
  waiting: RoutineOccurrence,
  circumstances: Circumstances,
): Promise<RoutineOccurrence | undefined> {
  const timely = correctQueueTime(waiting, circumstances.now)
  // Nothing is written on this way out, so the stored run stays as it was and can be tried again
  // later.
  if (isUnsettled(scheduling, timely) || isHeldBack(timely, circumstances)) return undefined
  const wanted = await checkDemand(scheduling, timely)
  const needed = wanted && (await checkRefresh(scheduling, wanted))
  const admitted = needed && (await checkRetry(scheduling, needed))
  if (!admitted) return undefined

  const continued = await withSavedWork(scheduling, admitted)
  // This needs the run with its saved work attached, since that can spare it a wait.
  const wait = waitOf(continued, circumstances)
  // A run that has to wait anyway skips the account check. That check comes once no such wait is
  // left, and may end this run in favour of a new one.
  const current = wait ? continued : await checkAccount(scheduling, continued)
  if (!current) return undefined
  const run = wait
    ? { ...current, ...wait }
    : await withDependencyWait(scheduling, await withProfile(scheduling, current))
  await saveChange(scheduling, waiting, run)
  // Told on entering the state only; a run that was already waiting for the network isn't told of
  // again.
  if (run.state === 'waiting-for-network' && waiting.state !== run.state) {
    tellOfRun(run, 'routine.network-wait', { outcome: 'queued' })
  }
  return wait || run.dispatch?.dependencyWait ? undefined : run
}

/** Whether it has done nothing in its last turn, or nobody knows yet what was done before it. */
function isUnsettled({ resting, interruptions }: Scheduling, run: RoutineOccurrence) {
  const { occurrenceId, retry } = run
  return (
    resting.has(occurrenceId) ||
    interruptions.holds(occurrenceId) ||
    (retry !== null && interruptions.holds(retry.sourceOccurrenceId))
  )
}

/** Recommendations that are to be checked again may have been decided meanwhile. */
async function checkRefresh(
  { settings, recommendations, store, clock }: Scheduling,
  run: RoutineOccurrence,
) {
  if (!run.maintenanceRefresh || !recommendations) return run
  const current = await recommendations.current(run)
  if (current) {
    // An automatic refresh also needs its routine to be enabled still; any other goes on
    // regardless. If the routine is disabled, the answer is undefined with nothing recorded, so
    // the run stays waiting.
    const isAllowed =
      !run.maintenanceRefresh.automatic || (await settings.ensureFor(run.routineIds[0]!)).enabled
    return isAllowed ? current : undefined
  }
  await store.recordOccurrence({
    ...run,
    state: 'skipped',
    completedAt: clock.now().toISOString(),
    attention: 'none',
    message: 'This recommendation no longer needs a review.',
  })
  return undefined
}

/** A turn that can finish from saved AI results needs neither the network nor a place. */
async function withSavedWork({ savedWork, clock }: Scheduling, run: RoutineOccurrence) {
  const found = await savedWork?.inspect(run)
  if (!found && !isLocalOnlyContinuation(run)) return run
  // An earlier localContinuation is taken out first. If no saved work is found this time, the run
  // must go back to being a normal turn that needs its provider.
  const { localContinuation: _, ...dispatch } = run.dispatch ?? newDispatch(clock.now())
  const localContinuation = found && { ...found, needsProvider: false }
  return { ...run, dispatch: { ...dispatch, ...(localContinuation && { localContinuation }) } }
}

async function withProfile({ captureProfile }: Scheduling, run: RoutineOccurrence) {
  // A run queued without a profile gets one when it is about to start. A local-only turn does
  // without.
  if (run.requestedProfile || isLocalOnlyContinuation(run)) return run
  return { ...run, requestedProfile: await captureProfile(null) }
}

/** A run whose AI or source fails at the moment waits for recovery, and goes back to the queue after it. */
async function withDependencyWait(
  scheduling: Scheduling,
  run: RoutineOccurrence,
): Promise<RoutineOccurrence> {
  // The earlier wait is split off here, so that it can't outlive its cause: dispatch holds a wait
  // again only if one is found now.
  const { dependencyWait: earlier, ...dispatch } =
    run.dispatch ?? newDispatch(scheduling.clock.now())
  const dependencyWait = await findDependencyWait(scheduling, run)
  if (dependencyWait) {
    return {
      ...run,
      state: 'waiting-for-capacity',
      attention: 'none',
      message: 'Waiting for connection recovery.',
      dispatch: { ...dispatch, dependencyWait },
    }
  }
  // Only a run that was held by one of these is reset to queued, which also drops the earlier
  // wait. Another is answered unchanged.
  const hasWaited =
    earlier || run.state === 'waiting-for-network' || run.state === 'waiting-for-idle'
  return hasWaited ? { ...run, state: 'queued', message: 'Queued.', dispatch } : run
}

async function findDependencyWait({ recovery, workspaceId }: Scheduling, run: RoutineOccurrence) {
  if (isLocalOnlyContinuation(run)) return null
  const wait = await recovery.beforeDispatch(run)
  const isChecked = wait && (await recovery.checkDependency(workspaceId, wait))
  // The check may have changed what recovery knows, so it is asked again. If no wait is left, the
  // run can start in this same call.
  return isChecked ? recovery.beforeDispatch(run) : wait
}
