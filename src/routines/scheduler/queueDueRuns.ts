/*
 * Gathers what dueRuns needs to decide which routines are due, and saves each answer as a queued
 * or a skipped run. Readiness is asked only for routines that execution handles. Since the id
 * comes from the due time, queueDueRun can look it up first, and a later pass doesn't queue the
 * same time again. The exception is a clock that ran ahead: a run that ended in that stretch may
 * be followed by one more.
 */
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { isFreshnessRoutine } from '../../shared/records/routineProgress.ts'
import type { RoutinePreference } from '../../shared/records/routines.ts'
import { type DueRun, dueRuns } from '../schedule/dueRuns.ts'
import { newRun } from './newRun.ts'
import type { Scheduling } from './Scheduling.ts'

/** Saves the runs whose time has come. Each due time has one run at most, for it names the run. */
export async function queueDueRuns(scheduling: Scheduling) {
  const { workspaceId, clock, store, awake, execution, network, faults } = scheduling
  if (scheduling.setup?.isPreparing()) return
  const preferences = await scheduling.settings.ensure()
  const awakeSince = awake.look()
  const { repeated } = awake
  // Done once for each repeated stretch, and before latestResults is read, or results from the
  // time ahead would still count. The stretch is remembered only after the store has forgotten
  // them, so a failure there leaves the work to the next pass.
  if (repeated !== scheduling.repeated) {
    await store.forgetResultsAhead(workspaceId, repeated!.since.toISOString())
    scheduling.repeated = repeated
  }
  const [trackingResetAt, latestResults, activeRuns] = await Promise.all([
    store.trackingResetAt(workspaceId),
    store.latestResults('scheduled'),
    store.activeOccurrences(workspaceId),
  ])
  const available = preferences.filter(({ routineId }) => execution.handles(routineId))
  // Offline, no routine is asked whether it is ready for its first run.
  const firsts = network.isOnline()
    ? available.filter(({ routineId }) => isFreshnessRoutine(routineId))
    : []
  const due = dueRuns({
    now: clock.now(),
    timeZone: scheduling.timeZone(),
    preferences,
    latestResults,
    activeRuns,
    awake: awakeSince,
    available: new Set(available.map(({ routineId }) => routineId)),
    ready: await those(available, ({ routineId, runProfile }) =>
      faults.apart(`ready:${routineId}`, () => scheduling.isReady(routineId, runProfile)),
    ),
    readyForFirstRun: await those(firsts, ({ routineId, runProfile }) =>
      faults.apart(`first:${routineId}`, () =>
        scheduling.isReadyForFirstRun(routineId, runProfile),
      ),
    ),
    trackingResetAt,
  })
  for (const run of due) {
    await faults.apart(`due:${run.preference.routineId}`, () => queueDueRun(scheduling, run))
  }
}

async function queueDueRun(scheduling: Scheduling, due: DueRun) {
  const { store, clock } = scheduling
  const { preference, scheduledFor, trigger, skipped } = due
  let run = await newRun(scheduling, preference, { scheduledFor, trigger })
  const known = await store.occurrence(run.occurrenceId)
  if (known) {
    // The earlier run took the id of this due time before the time had really come. The other
    // suffix gives the real one an id of its own, and the lookup after it keeps that to a single
    // run too.
    if (!ranAhead(known, scheduling)) return
    run = await newRun(scheduling, preference, { scheduledFor, trigger, suffix: 'at-last' })
    if (await store.occurrence(run.occurrenceId)) return
  }
  const completedAt = clock.now().toISOString()
  // A skipped time is saved as well, so that its id is known and the next pass leaves it alone.
  await store.recordOccurrence(
    skipped ? { ...run, state: 'skipped', completedAt, message: skipped } : run,
  )
}

/** Whether a run ended before its time had really come, while the clock was ahead. */
function ranAhead({ completedAt }: RoutineOccurrence, { repeated }: Scheduling) {
  if (!completedAt || !repeated) return false
  const endedMs = Date.parse(completedAt)
  // With a stretch from 10:00 to 12:00, a run that ended at 11:00 or at 12:00 sharp counts as
  // ahead, one that ended at 10:00 sharp doesn't.
  return endedMs > repeated.since.getTime() && endedMs <= repeated.until.getTime()
}

/** What a subject can't tell of its routine counts as no. */
async function those(
  preferences: RoutinePreference[],
  isOne: (preference: RoutinePreference) => Promise<boolean | undefined>,
) {
  // The answers keep the order of the preferences, so the index pairs them.
  const answers = await Promise.all(preferences.map(isOne))
  return new Set(preferences.filter((_, index) => answers[index]).map((one) => one.routineId))
}
