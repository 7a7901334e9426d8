/*
 * Goes through the issues open for recovery and queues a run for each retry plan that has none
 * yet. `planRetries` guards the whole round, `planFor` decides whether an issue's routine and
 * source run allow a retry, and `queueOnce` prevents duplicates. The circumstances of the last
 * complete round are kept in `plannedFor`, so that an unchanged situation costs no new round while
 * recovery is resting.
 */
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import type { RoutinePreference } from '../../shared/records/routines.ts'
import { isBeyondRecovery } from '../../shared/routines/automaticRetries.ts'
import type { SupervisedRetryPlan } from '../RoutineRecovery.ts'
import type { RoutinePolicy } from '../scheduler/SchedulerNeeds.ts'
import type { Scheduling } from '../scheduler/Scheduling.ts'
import { isPaused } from '../scheduler/waits.ts'
import { queueRetry, retryId } from './queueRetry.ts'

/** Queues what recovery wants to try again, notice by notice, until somebody asks for something else. */
export async function planRetries(scheduling: Scheduling) {
  const { workspaceId, recovery, settings, issues, queue, faults } = scheduling
  const policy = await scheduling.policy()
  if (policy.globalPaused) return
  const circumstances = await describeCircumstances(scheduling, policy)
  if (scheduling.plannedFor === circumstances && recovery.isResting()) return
  // Cleared before the work starts: a round that is broken off leaves null behind, and the next
  // pass plans again.
  scheduling.plannedFor = null
  await faults.apart('recovery', () => recovery.reconcile(workspaceId))
  const preferences = await settings.ensure()
  for (const issue of await issues.listForRecovery(workspaceId)) {
    // Asked before each issue, so that a request waits for one issue at most and not for the whole
    // list.
    if (await queue.letRequestsIn()) return queue.requestPass()
    if (scheduling.mode !== 'working') return
    if (isBeyondRecovery(issue) || isPaused({ routineIds: [issue.routineId] }, policy)) continue
    await faults.apart(`issue:${issue.id}`, () => planFor(scheduling, issue, preferences))
  }
  const isComplete = !queue.hasRequests && scheduling.mode === 'working'
  // Described a second time because the round may itself have changed the store. Then the
  // revisions differ, nothing is remembered, and the next pass looks again.
  const isUnchanged = circumstances === (await describeCircumstances(scheduling, policy))
  if (isComplete && isUnchanged) scheduling.plannedFor = circumstances
}

/** All that decides on retries besides the time: while it stays, planning anew would change nothing. */
async function describeCircumstances({ store, setup }: Scheduling, policy: RoutinePolicy) {
  const { version, memoryMaintenance } = policy
  const revision = await store.revision()
  return JSON.stringify([revision, version, memoryMaintenance.paused, setup?.isPreparing()])
}

async function planFor(
  scheduling: Scheduling,
  issue: RoutineIssue,
  preferences: RoutinePreference[],
) {
  const { store, setup, execution, recovery, queue } = scheduling
  const { routineId, occurrenceId } = issue
  const preference = preferences.find((preference) => preference.routineId === routineId)
  if (!preference?.enabled || !execution.handles(routineId)) return
  const source = await store.occurrence(occurrenceId)
  // A run that belongs to a setup journey waits while that journey is paused; other runs wait as
  // long as a setup is preparing.
  const isHeldBack = source?.setup ? setup?.isPaused(source.setup.journeyId) : setup?.isPreparing()
  if (!source || isHeldBack) return

  const keepGoing = async () => scheduling.mode === 'working' && !queue.hasRequests
  for (const plan of await recovery.plan(issue, source, { keepGoing })) {
    if (scheduling.mode !== 'working') return
    await queueOnce(scheduling, issue, plan)
  }
}

async function queueOnce(scheduling: Scheduling, issue: RoutineIssue, plan: SupervisedRetryPlan) {
  // The id comes from the plan, so planning the same retry again finds the run that exists already
  // instead of queueing a second one.
  const existing = await scheduling.store.occurrence(retryId(plan))
  if (existing) {
    // It may have been skipped because its turn had not come yet.
    await scheduling.recovery.releaseSkippedAdmission(existing)
    return
  }
  const { retry } = await queueRetry(scheduling, issue, plan)
  diagnostics.emit('routine.retry', {
    outcome: 'queued',
    routineId: issue.routineId,
    attempt: retry?.attempt,
  })
}
