/*
 * Tests a waiting run that was queued on demand against the present settings, profile and plan.
 * One that still holds is answered as the planner's current form of it; otherwise its end is
 * recorded, and undefined tells prepareRun to go no further.
 */
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { compatibleRunProfiles } from '../../shared/records/runProfiles.ts'
import { readDemandIssues } from './queueDemandedRuns.ts'
import type { Scheduling } from './Scheduling.ts'

/** The run as somebody still needs it. Nothing when nobody does, or when it can't be told now. */
export async function checkDemand(
  scheduling: Scheduling,
  run: RoutineOccurrence,
): Promise<RoutineOccurrence | undefined> {
  const { demand: planner, store, clock, settings, captureProfile } = scheduling
  const { demand, retry, requestedProfile } = run
  if (!planner || !demand || retry) return run
  const routineId = run.routineIds[0]!
  const preference = await settings.ensureFor(routineId)
  // The settings' updatedAt serves as their revision, so once it has changed the run is cancelled,
  // whatever the planner would say. Parsing both dates lets two spellings of one instant count as
  // equal.
  const isValid =
    preference.enabled &&
    Date.parse(preference.updatedAt) === Date.parse(demand.preferenceRevision) &&
    (demand.kind === 'deliverable' || preference.adaptiveRefresh) &&
    compatibleRunProfiles(await captureProfile(preference.runProfile), requestedProfile)
  const current =
    isValid && (await planner.current(run, clock.now(), await readDemandIssues(scheduling)))
  if (current) return current
  await store.recordOccurrence({
    ...run,
    ...(isValid
      ? { state: 'skipped', message: 'This refresh is already current or no longer needed.' }
      : { state: 'cancelled', message: 'Stopped because routine settings changed.' }),
    completedAt: clock.now().toISOString(),
    attention: 'none',
  })
  return undefined
}
