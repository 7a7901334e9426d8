/*
 * Asks the planner which runs are needed early and saves each under an id made from what it is
 * for. Recovery gets the impacts first, even while routines are paused; planning follows only if
 * they may run. Active runs are read anew for each of the two questions, whereas the issues are
 * read once at most. Before saving, admit tests each plan against the present settings, as these
 * may change while earlier plans are being saved.
 */
import { isBeyondRecovery } from '../../shared/routines/automaticRetries.ts'
import type { DemandIssue, DemandSituation, PlannedDemand } from '../demand/Demand.ts'
import { newRun } from './newRun.ts'
import type { Scheduling } from './Scheduling.ts'

/** Queues the runs that somebody needs before they are due, and tells recovery which are late. */
export async function queueDemandedRuns(scheduling: Scheduling) {
  const { demand, recovery, workspaceId, setup, faults, policy, captureProfile } = scheduling
  if (!demand) return
  // A function and not a value, because a pause or a setup can begin between two admissions; the
  // loop asks before each.
  const mayRun = async () => !(await policy()).globalPaused && !setup?.isPreparing()
  const isEnabled = await mayRun()
  let issues: Promise<DemandIssue[]> | undefined
  const situation: Omit<DemandSituation, 'active'> = {
    preferences: await scheduling.settings.ensure(),
    now: scheduling.clock.now(),
    bindProfile: captureProfile,
    // Keeps the promise and not its result, so that calls which overlap share one read.
    readIssues: () => (issues ??= readDemandIssues(scheduling)),
  }
  const readActive = () => scheduling.store.activeOccurrences(workspaceId)
  const impacts = await demand.impacts({ ...situation, active: await readActive() }, isEnabled)
  await recovery.updateDemand(workspaceId, impacts)
  if (!isEnabled) return
  for (const planned of await demand.plan({ ...situation, active: await readActive() })) {
    if (scheduling.mode !== 'working' || !(await mayRun())) return
    await faults.apart(`demand:${planned.routineId}`, () => admit(scheduling, planned))
  }
}

/** The notices that say whether an account is being recovered, each with the AI of its run. */
export async function readDemandIssues({
  issues,
  store,
  workspaceId,
}: Pick<Scheduling, 'issues' | 'store' | 'workspaceId'>): Promise<DemandIssue[]> {
  const routines = ['email-triage', 'calendar-refresh', 'daily-briefing'] as const
  const found = await issues.listForRecovery(workspaceId, [...routines])
  return Promise.all(
    found
      // A briefing that failed for a day that is over holds back no other.
      .filter((issue) => issue.stepId !== 'queued-demand' && !isBeyondRecovery(issue))
      .map(async (issue) => {
        // If the run is no longer stored, its issue still counts, with null for the profile.
        const run = await store.occurrence(issue.occurrenceId)
        return { ...issue, requestedProfile: run?.requestedProfile ?? null }
      }),
  )
}

async function admit(scheduling: Scheduling, planned: PlannedDemand) {
  const { settings, store, workspaceId, clock, execution, isReady } = scheduling
  const { routineId, identity, profile, targetIds, demand } = planned
  const preference = await settings.ensureFor(routineId)
  // A plan holds only for the settings it was made from. If they have changed since, it is
  // dropped, and a later pass can plan anew.
  const isUnchanged = Date.parse(preference.updatedAt) === Date.parse(demand.preferenceRevision)
  const isAllowed =
    preference.enabled && (routineId === 'daily-briefing' || preference.adaptiveRefresh)
  if (!isUnchanged || !isAllowed) return
  if (!execution.handles(routineId) || !(await isReady(routineId, preference.runProfile))) return
  // The id that newRun makes comes from the current time and would be new at each attempt. This
  // one stays the same for the same identity within a generation, so the lookup finds a run that
  // was already queued, also when it has ended.
  const occurrenceId = `routine-demand-${await store.generation(workspaceId)}-${identity}`
  if (await store.occurrence(occurrenceId)) return
  const scheduledFor = clock.now().toISOString()
  const run = await newRun(scheduling, preference, { scheduledFor, trigger: 'catch-up', targetIds })
  // The profile of the plan replaces the one newRun captured, so the run keeps to the AI it was
  // planned for.
  await store.recordOccurrence({
    ...run,
    occurrenceId,
    demand,
    requestedProfile: profile,
    sourceRevision: demand.evidenceRevision,
    sourceControls: { runProfile: preference.runProfile },
  })
}
