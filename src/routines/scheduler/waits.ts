/*
 * Decides from one reading of the surroundings whether a run stays untouched, has to wait or may
 * start. isHeldBack covers reasons that leave the run as it is, while waitOf gives the state and
 * message to show for one that is due. Both work on the same Circumstances, so all the runs of a
 * pass are judged by the same time, policy and activity.
 */
import type { ActivityState } from '../../platform/Desktop.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { isLocalOnlyContinuation, type RoutineId } from '../../shared/records/routines.ts'
import {
  isStaleIdleMaintenance,
  staleIdleMaintenanceMs,
} from '../../shared/routines/activeMaintenance.ts'
import { BuiltInRoutines } from '../../shared/routines/BuiltInRoutines.ts'
import { isAutomaticOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import { liesTooFarAhead } from '../schedule/liesTooFarAhead.ts'
import type { RoutinePolicy, SetupWork } from './SchedulerNeeds.ts'
import type { Scheduling } from './Scheduling.ts'

/** What decides whether runs can start, read once for all of them. */
export interface Circumstances {
  now: Date
  policy: RoutinePolicy
  isOnline: boolean
  activity: ActivityState
  /** When memory maintenance may next run beside the user. */
  maintenanceEligibleAt: string | null
  setup: SetupWork | undefined
  handles(routineId: RoutineId): boolean
}

type Wait = Pick<RoutineOccurrence, 'state' | 'message'>

/**
 * Five minutes, handed to the activity reading as its threshold.
 */
const idleSeconds = 300

export async function readCircumstances(scheduling: Scheduling): Promise<Circumstances> {
  const { workspaceId, clock, store, policy, network, activity, setup, execution } = scheduling
  return {
    now: clock.now(),
    policy: await policy(),
    isOnline: network.isOnline(),
    activity: await activity.state(idleSeconds),
    maintenanceEligibleAt: await store.maintenanceEligibleAt(workspaceId),
    setup,
    // Wrapped in a function because isHeldBack takes it out of the object and hands it to every;
    // the call on execution keeps its receiver.
    handles: (routineId) => execution.handles(routineId),
  }
}

export function isPaused(
  { routineIds }: Pick<RoutineOccurrence, 'routineIds'>,
  policy: RoutinePolicy,
) {
  const isMaintenance = definitionOf(routineIds[0]!).handlerKind === 'memory-maintenance'
  // The global pause holds every routine, the other one only runs whose first routine is memory
  // maintenance.
  return policy.globalPaused || (isMaintenance && policy.memoryMaintenance.paused)
}

/** Whether a run stays as it is, for a reason that shows elsewhere. */
export function isHeldBack(run: RoutineOccurrence, circumstances: Circumstances) {
  // A run scheduled for exactly now is already due. If a run has several routines, the execution
  // must handle each of them.
  const { now, policy, setup, handles } = circumstances
  return (
    Date.parse(run.scheduledFor) > now.getTime() ||
    !run.routineIds.every(handles) ||
    isPaused(run, policy) ||
    Boolean(run.setup && (setup?.isPaused(run.setup.journeyId) || setup?.defers(run)))
  )
}

/** What a run that is due has to wait for; nothing when it may start. */
export function waitOf(run: RoutineOccurrence, circumstances: Circumstances): Wait | undefined {
  // The first obstacle found is the one shown: the setup, then the network, then idleness. An
  // automatic run that waits for the setup keeps its state and changes only its message.
  const { isOnline, setup } = circumstances
  if (isAutomaticOccurrence(run) && setup?.isPreparing()) {
    return { state: run.state, message: 'Waiting for initial setup preparation.' }
  }
  if (!isOnline && needsNetwork(run)) {
    return { state: 'waiting-for-network', message: 'Waiting for Internet connection.' }
  }
  if (needsIdle(run) && !isIdleEnough(run, circumstances)) {
    return { state: 'waiting-for-idle', message: 'Waiting until the system is idle.' }
  }
  return undefined
}

/** Whether a run may only start because it has waited so long for an idle computer. */
export function runsBesideUser(run: RoutineOccurrence, { activity }: Circumstances) {
  // Tells beginTurn that the slice takes place during use; a run that doesn't need an idle
  // computer gives false here even then.
  return needsIdle(run) && activity === 'active'
}

function needsNetwork(run: RoutineOccurrence) {
  return (
    !isLocalOnlyContinuation(run) && run.routineIds.some((id) => definitionOf(id).requiresNetwork)
  )
}

function needsIdle({ routineIds, trigger }: RoutineOccurrence) {
  // Work that the user or the setup asked for doesn't wait for idleness, whatever the policy of
  // its routine.
  const isAsked = trigger === 'manual' || trigger === 'setup'
  return !isAsked && definitionOf(routineIds[0]!).executionPolicy === 'idle'
}

function isIdleEnough(run: RoutineOccurrence, circumstances: Circumstances) {
  const { now, activity, maintenanceEligibleAt: eligibleAt } = circumstances
  // Any state other than active is idle enough, and then neither the age of the run nor the time
  // of the last slice matters.
  if (activity !== 'active') return true
  // No stored time, or one that has passed, allows a slice. One that lies too far ahead is
  // ignored, so that it can't block maintenance for as long as it says.
  const isEligible =
    !eligibleAt ||
    Date.parse(eligibleAt) <= now.getTime() ||
    liesTooFarAhead(eligibleAt, now, staleIdleMaintenanceMs)
  // Beside the user both are needed: the time for the next slice has come, and the run itself has
  // waited long enough.
  return isEligible && isStaleIdleMaintenance(run, BuiltInRoutines, now)
}

function definitionOf(routineId: RoutineId) {
  // Expects an id that the built-in routines contain, since the callers read the fields of the
  // result at once.
  return BuiltInRoutines.find(({ id }) => id === routineId)!
}
