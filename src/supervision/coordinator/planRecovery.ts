/*
 * Turns one notice into the retries that it needs. For each target it finds the failure, has it
 * written down as work and episode, decides what can be done now and makes a plan from that; plans
 * that are alike are joined at the end. The order matters: the decision rests on the recorded
 * episode, and a check of the dependency may change both the decision and the time from which the
 * work may go on.
 */
import type { PlanRequest, SupervisedRetryPlan } from '../../routines/RoutineRecovery.ts'
import { latestTimestamp } from '../../shared/errors/latestTimestamp.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { RecoveryEpisode } from '../../shared/node/supervision/recoveryEpisode.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import { isStillWaiting } from '../../shared/recoveryDelays.ts'
import { isBeyondRecovery } from '../../shared/routines/automaticRetries.ts'
import { strategyOf } from '../recovery/decideRecovery.ts'
import { acknowledgeIncident, claimNotice } from '../recovery/escalations.ts'
import { episodeOf, incidentOf } from '../recovery/RecoveryBooks.ts'
import { recoveryDecision } from '../recovery/recoveryDecision.ts'
import { remember } from '../recovery/remember.ts'
import { checkWork } from './checkWork.ts'
import { type Failure, findFailure, type RecoveryTarget, targetsOf } from './findFailure.ts'
import { forgetVerdicts } from './forgetVerdicts.ts'
import { joinPlans } from './joinPlans.ts'
import { noteFailure } from './noteFailure.ts'
import type { RecoveryContext } from './RecoveryContext.ts'
import { hasSuccessor } from './unbegunRuns.ts'

/** What one planning has read, since the targets of a notice mostly failed in the same run. */
interface Planning extends RecoveryContext {
  isForUser: boolean
  readRun(id: string): Promise<RoutineOccurrence | null>
  readWorks(run: RoutineOccurrence): Promise<WorkRecord[]>
}

/** Writes down what a notice tells of, and answers the retries that it needs. */
export async function planRecovery(
  context: RecoveryContext,
  issue: RoutineIssue,
  run: RoutineOccurrence,
  { keepGoing, isForUser = false }: PlanRequest,
): Promise<SupervisedRetryPlan[]> {
  if (isBeyondRecovery(issue)) return []
  const { store, effects } = context
  const { workspaceId } = issue
  const providerId = run.requestedProfile?.providerId
  // This comes before any target is judged, so that the decisions below see the reset incidents.
  if (isForUser && providerId) await forgetVerdicts(context, workspaceId, { providerId })
  const readWorks = remember((id) => store.workForOccurrence(workspaceId, id))
  // The run at hand is answered as the caller passed it, without asking the store.
  const readRun = remember(async (id) => (id === run.occurrenceId ? run : store.occurrence(id)))
  // Reached just through the wrapper below, which is there only if effects is. Targets that failed
  // in the same run share one reconciliation.
  const reconcile = remember(async (id) =>
    effects!.reconcile((await readRun(id))!, issue.routineId),
  )
  const planning: Planning = {
    ...context,
    isForUser,
    ...(effects && { effects: { reconcile: (run) => reconcile(run.occurrenceId) } }),
    readRun,
    readWorks: ({ occurrenceId }) => readWorks(occurrenceId),
  }
  const plans: SupervisedRetryPlan[] = []
  for (const target of targetsOf(issue)) {
    // Asked again before each target; a stop keeps the plans made so far.
    if (!(await keepGoing())) break
    const plan = await planTarget(planning, issue, target, run)
    if (plan) plans.push(plan)
  }
  return joinPlans(plans)
}

async function planTarget(
  planning: Planning,
  issue: RoutineIssue,
  target: RecoveryTarget,
  run: RoutineOccurrence,
) {
  const failure = await findFailure(issue, target, run, planning.readRun)
  if (!failure) return undefined
  const recorded = await noteFailure(planning, failure, await planning.readWorks(failure.run))
  if (!recorded?.episode) return undefined
  const { work } = recorded
  const { episode, decision } = await decide(planning, work, recorded.episode, failure)

  // A wait gets a plan too, with the strategy of the episode and a later date.
  const strategy = decision.action === 'wait' ? episode.strategy : strategyOf(decision)
  if (!strategy) return undefined
  // Checked after the failure has been noted and decided, so the records are kept and the user is
  // told even if another run makes the retry needless. What the user asks for is planned
  // regardless.
  if (!planning.isForUser && (await hasSuccessor(planning, failure.run))) return undefined
  // The look may have let it go on at once.
  const { nextEligibleAt } = (await planning.store.readSupervision('work', work.id)) ?? work
  // The decision knows whether the wait of the episode still counts.
  const isOwnWait =
    nextEligibleAt !== episode.nextEligibleAt &&
    isStillWaiting(nextEligibleAt, planning.clock.now())
  // The later time counts: a decision that waits until 10:00 and an own wait until 10:30 give
  // 10:30. Without either it is null.
  const until =
    latestTimestamp(
      decision.action === 'wait' ? decision.until : null,
      isOwnWait ? nextEligibleAt : null,
    ) ?? null
  // Planning again with nothing changed gives the same identity, while a new episode revision or
  // build gives another. An absent date goes in as null and not as the current time, which would
  // make each pass look like a new retry.
  const identity = [
    work.id,
    episode.revision,
    work.expectedRevisions.failure,
    planning.buildVersion,
    decision.action,
    until,
    work.checkpoint.retiredAdmission ?? null,
  ]
  return {
    sourceOccurrenceId: failure.run.occurrenceId,
    workIds: [work.id],
    targetIds: target === null ? [] : [target],
    scheduledFor: until ?? planning.clock.now().toISOString(),
    strategy,
    identity: sha256Hex(JSON.stringify(identity)),
  }
}

/** What is to be done now, after a look at what is broken if somebody has to take one. */
async function decide(
  planning: Planning,
  work: WorkRecord,
  episode: RecoveryEpisode,
  failure: Failure,
) {
  planning.waits.endAt(episode.nextEligibleAt)
  // The incident is read within the function, since the check between the two calls may have
  // changed it.
  const readDecision = async (episode: RecoveryEpisode) => {
    const incident = await incidentOf(planning, episode)
    const decision = recoveryDecision(episode, incident, planning.clock.now())
    return { episode, incident, decision }
  }
  let found = await readDecision(episode)
  const isOfAccess = episode.state === 'authorization'
  // An episode that waits for authorization is checked even when the decision is not to probe.
  if (isOfAccess || found.decision.action === 'probe') {
    await checkWork(planning, work, episode)
    // The check may have changed the episode too. If none is found, the earlier one is judged
    // again with the incident as it is now.
    found = await readDecision((await episodeOf(planning, work)) ?? episode)
  }
  if (found.incident && found.incident.escalation !== 'none') {
    await tellUser(planning, failure, found.incident.id)
  }
  return found
}

async function tellUser(planning: Planning, { issue, target, run }: Failure, incidentId: string) {
  const isDismissed =
    issue.dismissed || (target !== null && issue.dismissedTargetIds?.includes(target))
  // A dismissal is passed on to the incident before the notice is claimed, so that the claim comes
  // after it. The user is notified only if the claim succeeds.
  if (isDismissed) await acknowledgeIncident(planning, incidentId)
  if (await claimNotice(planning, incidentId)) planning.notify(run.occurrenceId)
}
