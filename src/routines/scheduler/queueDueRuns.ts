import { isFreshnessRoutine } from '../../shared/records/routineProgress.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import { type DueRun, dueRuns } from '../schedule/dueRuns.ts'
import { newRun } from './newRun.ts'
import type { Scheduling } from './Scheduling.ts'

/** Saves the runs whose time has come. Each due time has one run at most, for it names the run. */
export async function queueDueRuns(scheduling: Scheduling) {
  const { workspaceId, clock, store, awake, execution, network, faults } = scheduling
  if (scheduling.setup?.isPreparing()) return
  const preferences = await scheduling.settings.ensure()
  const [trackingResetAt, latestResults, activeRuns] = await Promise.all([
    store.trackingResetAt(workspaceId),
    store.latestResults('scheduled'),
    store.activeOccurrences(workspaceId),
  ])
  const routineIds = preferences.map(({ routineId }) => routineId)
  const available = new Set(routineIds.filter((id) => execution.handles(id)))
  const due = dueRuns({
    now: clock.now(),
    timeZone: scheduling.timeZone(),
    preferences,
    latestResults,
    activeRuns,
    awake: awake.look(),
    available,
    ready: await those([...available], (id) => scheduling.isReady(id)),
    readyForFirstRun: await those([...available].filter(isFreshnessRoutine), async (id) => {
      const profile = preferences.find(({ routineId }) => routineId === id)!.runProfile
      return network.isOnline() && (await scheduling.isReadyForFirstRun(id, profile))
    }),
    trackingResetAt,
  })
  for (const run of due) {
    await faults.apart(`due:${run.preference.routineId}`, () => queueDueRun(scheduling, run))
  }
}

async function queueDueRun(scheduling: Scheduling, due: DueRun) {
  const { store, clock } = scheduling
  const { preference, scheduledFor, trigger, skipped } = due
  const run = await newRun(scheduling, preference, { scheduledFor, trigger })
  if (await store.occurrence(run.occurrenceId)) return
  const completedAt = clock.now().toISOString()
  await store.recordOccurrence(
    skipped ? { ...run, state: 'skipped', completedAt, message: skipped } : run,
  )
}

async function those(routineIds: RoutineId[], isOne: (id: RoutineId) => Promise<boolean>) {
  const answers = await Promise.all(routineIds.map(isOne))
  return new Set(routineIds.filter((_, index) => answers[index]))
}
