import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { isFreshnessRoutine } from '../../shared/records/routineProgress.ts'
import type { RoutineId, RoutinePreference } from '../../shared/records/routines.ts'
import { isAutomaticOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import type { Awake } from './AwakeTime.ts'
import { latestDueOccurrence } from './dueTimes.ts'
import { liesTooFarAhead } from './liesTooFarAhead.ts'

export interface Circumstances {
  now: Date
  timeZone: string
  preferences: readonly RoutinePreference[]
  /** The finished run of each routine that was due last. */
  latestResults: readonly RoutineOccurrence[]
  activeRuns: readonly RoutineOccurrence[]
  awake: Awake
  /** The routines that have a handler; without one, a due time leaves no trace. */
  available: ReadonlySet<RoutineId>
  /** The routines whose scheduled runs have what they need. */
  ready: ReadonlySet<RoutineId>
  /** The routines that may run for the first time now, online and without waiting for their schedule. */
  readyForFirstRun: ReadonlySet<RoutineId>
  /** When the user last cleared what is known of earlier runs. */
  trackingResetAt: string | null
}

export interface DueRun {
  preference: RoutinePreference
  scheduledFor: string
  trigger: 'scheduled' | 'catch-up'
  /** Why nothing runs, for the history. */
  skipped?: string
}

const punctualMs = 30_000

/**
 * The runs that the schedules ask for, the earliest first: at most one a routine, however many due
 * times have passed. The same one is named again until it is stored.
 */
export function dueRuns(circumstances: Circumstances): DueRun[] {
  const { preferences, available, activeRuns } = circumstances
  return preferences
    .filter(({ routineId }) => available.has(routineId) && !isHeldBack(routineId, activeRuns))
    .flatMap((preference) => dueRun(preference, circumstances) ?? [])
    .sort((one, other) => Date.parse(one.scheduledFor) - Date.parse(other.scheduledFor))
}

function dueRun(preference: RoutinePreference, circumstances: Circumstances): DueRun | undefined {
  const { now, timeZone, awake, ready } = circumstances
  const { routineId, schedule, enabled } = preference
  const isReady = ready.has(routineId)
  if (isFirstRun(preference, circumstances)) {
    const since = new Date(Math.min(Date.parse(preference.initializedAt), now.getTime()))
    return isReady
      ? { preference, scheduledFor: since.toISOString(), trigger: 'scheduled' }
      : undefined
  }

  const latest = circumstances.latestResults.find((run) => run.routineIds.includes(routineId))
  const scheduledFor = latestDueOccurrence(
    schedule,
    timeZone,
    settledUntil(preference, latest, now),
    now,
  )
  if (!scheduledFor) return undefined

  const isPunctual = now.getTime() - Date.parse(scheduledFor) <= punctualMs
  const run: DueRun = { preference, scheduledFor, trigger: isPunctual ? 'scheduled' : 'catch-up' }
  if (!enabled) return { ...run, skipped: 'Scheduled execution is disabled.' }
  const isMissed = !isPunctual && Date.parse(scheduledFor) < awake.since.getTime()
  if (isMissed && !catchesUp(preference, awake)) {
    return { ...run, skipped: 'Missed run skipped by catch-up preference.' }
  }
  return isReady ? run : undefined
}

function catchesUp({ catchUpOnStartup, catchUpOnResume }: RoutinePreference, { began }: Awake) {
  return began === 'startup' ? catchUpOnStartup : catchUpOnResume
}

/**
 * Runs must not pile up while nothing can start, such as during two weeks of pause. A retry of one
 * mailbox holds back no check of the others.
 */
function isHeldBack(routineId: RoutineId, activeRuns: readonly RoutineOccurrence[]) {
  const isFrequent = isFreshnessRoutine(routineId)
  return activeRuns.some(
    (run) =>
      run.routineIds.includes(routineId) &&
      run.setup?.phase !== 'extended' &&
      ((isFrequent && !run.retry) ||
        run.state === 'waiting-for-network' ||
        (isWholeRun(run) && !run.dispatch?.turn)),
  )
}

function isFirstRun(preference: RoutinePreference, circumstances: Circumstances) {
  const { activeRuns, latestResults, readyForFirstRun, trackingResetAt } = circumstances
  const { routineId, enabled, initializedAt } = preference
  return (
    enabled &&
    readyForFirstRun.has(routineId) &&
    (!trackingResetAt || Date.parse(initializedAt) > Date.parse(trackingResetAt)) &&
    ![...activeRuns, ...latestResults].some((run) => run.routineIds.includes(routineId))
  )
}

/** No due time up to this moment needs a run any more. */
function settledUntil(
  { initializedAt }: RoutinePreference,
  latest: RoutineOccurrence | undefined,
  now: Date,
) {
  const times: (string | null | undefined)[] = [initializedAt, latest?.scheduledFor]
  // A run that waited for days has also made up for what was due meanwhile.
  if (latest && isWholeRun(latest)) times.push(latest.startedAt ?? latest.completedAt)
  const passed = times.filter((time) => time && !liesTooFarAhead(time, now)) as string[]
  return new Date(Math.max(0, ...passed.map((time) => Date.parse(time))))
}

/** Whether a run does by itself all that its routine does at a due time. */
function isWholeRun(run: RoutineOccurrence) {
  return isAutomaticOccurrence(run) && !run.retry && run.targetIds.length === 0
}
