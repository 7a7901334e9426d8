import type { PlanRequest, SupervisedRetryPlan } from '../../routines/RoutineRecovery.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { RecoveryEpisode } from '../../shared/node/supervision/recoveryEpisode.ts'
import { hasEnded, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import { isBeyondRecovery } from '../../shared/routines/automaticRetries.ts'
import { strategyOf } from '../recovery/decideRecovery.ts'
import { giveWorkUp } from '../recovery/endWork.ts'
import { acknowledgeIncident, claimNotice } from '../recovery/escalations.ts'
import { episodeOf, incidentOf } from '../recovery/RecoveryBooks.ts'
import { recordFailure } from '../recovery/recordFailure.ts'
import { recoveryDecision } from '../recovery/recoveryDecision.ts'
import { remember } from '../recovery/remember.ts'
import { settleEffects } from '../recovery/settleEffects.ts'
import { admitRecoveryWork } from './admitRecoveryWork.ts'
import { type Assessment, assessFailure } from './assessFailure.ts'
import { checkWork } from './checkWork.ts'
import { dependencyOf } from './dependencyOf.ts'
import { type Failure, findFailure, type RecoveryTarget, targetsOf } from './findFailure.ts'
import { type FoundWork, findRecoveryWork } from './findRecoveryWork.ts'
import { forgetVerdicts } from './forgetVerdicts.ts'
import { isObsolete } from './isObsolete.ts'
import { joinPlans } from './joinPlans.ts'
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
  if (isForUser && providerId) await forgetVerdicts(context, workspaceId, { providerId })
  const readWorks = remember((id) => store.workForOccurrence(workspaceId, id))
  const readRun = remember(async (id) => (id === run.occurrenceId ? run : store.occurrence(id)))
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
  const works = failure && (await planning.readWorks(failure.run))
  const found = works && (await findRecoveryWork(planning, failure, works))
  if (!found || (found.work && hasEnded(found.work))) return undefined
  const recorded = isRecorded(found.work, failure)
    ? { work: found.work, episode: await episodeOf(planning, found.work) }
    : await recordNew(planning, failure, found, works)
  if (!recorded?.episode) return undefined
  const { work } = recorded
  const { episode, decision } = await decide(planning, work, recorded.episode, failure)

  const strategy = decision.action === 'wait' ? episode.strategy : strategyOf(decision)
  if (!strategy) return undefined
  if (!planning.isForUser && (await hasSuccessor(planning, failure.run))) return undefined
  const until = decision.action === 'wait' ? decision.until : null
  const identity = [
    ...[work.id, episode.revision, failureRevision(failure), planning.buildVersion],
    ...[decision.action, until, work.checkpoint.retiredAdmission ?? null],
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

/** Whether a failure was written down already, and only its time has still to come. */
function isRecorded(work: WorkRecord | null, failure: Failure): work is WorkRecord {
  return work?.state === 'waiting' && work.expectedRevisions.failure === failureRevision(failure)
}

async function recordNew(
  planning: Planning,
  failure: Failure,
  found: FoundWork,
  works: WorkRecord[],
) {
  const assessment = await assessFailure(planning, failure)
  if (assessment === 'deferred') planning.waits.end()
  if (!assessment || assessment === 'deferred') return undefined
  const work = await requireWork(planning, failure, assessment, found, works)
  if (!work) return undefined
  const { issue, target, observedAt } = failure
  const episode = await recordFailure(planning, {
    workId: work.id,
    revision: failureRevision(failure),
    dependencyKey: dependencyOf(work, failure, assessment),
    cause: assessment.cause,
    shape: shapeOf(failure),
    evidenceRevision: sha256Hex(JSON.stringify([issue.id, target, observedAt])),
    problem: assessment.problem,
    isRuntimePreparation: isRuntimePreparation(failure),
    observedAt,
    localAttempts: Number(work.checkpoint.inheritedLocalAttempts ?? 0),
  })
  return { work, episode }
}

/** The work that recovers a failure, as the failure has left it; nothing when nobody needs it. */
async function requireWork(
  planning: Planning,
  failure: Failure,
  assessment: Assessment,
  found: FoundWork,
  works: WorkRecord[],
) {
  const { store } = planning
  const { effects, cause } = assessment
  if (found.work?.state === 'reconcile' && cause !== 'uncertain-effects') {
    const key = effects?.evidenceRevision ?? sha256Hex(JSON.stringify(['read-only', found.id]))
    const { id: workId, generation } = found.work
    const disposition = effects?.disposition ?? 'reconciled'
    await settleEffects(planning, {
      ...{ workId, generation, key, disposition },
      evidenceRevision: key,
    })
  }
  const stored =
    found.work === null
      ? await admitRecoveryWork(planning, found.id, failure, assessment, works)
      : await store.readSupervision('work', found.id)
  const work = stored && (await followNotice(planning, stored, failure))
  if (!work) return undefined
  try {
    await store.linkWork(work.workspaceId, failure.run.occurrenceId, [work.id])
  } catch (error) {
    if (!isRefused(error)) throw error
    if (!found.work) await giveWorkUp(planning, work, 'cancelled')
    return undefined
  }
  const seen = withProblem(work, failure, assessment)
  if (!isObsolete(seen, await planning.access.inspect(seen))) return seen
  await giveWorkUp(planning, work, 'cancelled')
  return undefined
}

/** Once a retry has failed, its work belongs to the newer notice. */
async function followNotice(
  { store }: Planning,
  work: WorkRecord,
  { issue, run, observedAt }: Failure,
) {
  const { checkpoint } = work
  const { failureObservedAt } = checkpoint
  const isSame =
    checkpoint.issueId === issue.id && checkpoint.sourceOccurrenceId === run.occurrenceId
  const isNewer =
    typeof failureObservedAt !== 'string' || Date.parse(observedAt) > Date.parse(failureObservedAt)
  if (isSame || !isNewer) return work
  const moved: WorkRecord = {
    ...work,
    revision: work.revision + 1,
    checkpoint: { ...checkpoint, issueId: issue.id, sourceOccurrenceId: run.occurrenceId },
  }
  const isSaved = await store.commitSupervision({
    work: moved,
    expectedRevisions: { [`work:${work.id}`]: work.revision },
  })
  return isSaved ? moved : undefined
}

function withProblem(work: WorkRecord, failure: Failure, { problem }: Assessment): WorkRecord {
  const checkpoint = {
    ...work.checkpoint,
    recoveryProblemCode: problem.code,
    recoveryProblem: problem,
    runtimePreparationFailure: isRuntimePreparation(failure),
  }
  return { ...work, checkpoint }
}

/** What is to be done now, after a look at what is broken if somebody has to take one. */
async function decide(
  planning: Planning,
  work: WorkRecord,
  episode: RecoveryEpisode,
  failure: Failure,
) {
  planning.waits.endAt(episode.nextEligibleAt)
  const readDecision = async (episode: RecoveryEpisode) => {
    const incident = await incidentOf(planning, episode)
    const decision = recoveryDecision(episode, incident, planning.clock.now())
    return { episode, incident, decision }
  }
  let found = await readDecision(episode)
  const isOfAccess = episode.state === 'authorization'
  if (isOfAccess || found.decision.action === 'probe') {
    await checkWork(planning, work, episode)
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
  if (isDismissed) await acknowledgeIncident(planning, incidentId)
  if (await claimNotice(planning, incidentId)) planning.notify(run.occurrenceId)
}

function isRuntimePreparation({ receipt }: Failure) {
  return receipt.counts.runtimePreparation === 1
}

function failureRevision({ run, target, observedAt, problem }: Failure) {
  const { code, diagnostics, automaticRetry } = problem
  return sha256Hex(
    JSON.stringify([run.occurrenceId, target, observedAt, code, diagnostics, automaticRetry]),
  )
}

/** Equal for failures of which one explains the next. */
function shapeOf({ issue, problem }: Failure) {
  const diagnostics = problem.diagnostics?.map(({ stage, code, issue }) => [stage, code, issue])
  return sha256Hex(JSON.stringify([issue.routineId, issue.stepId, problem.code, diagnostics]))
}

function isRefused(error: unknown) {
  return (
    error instanceof ProductError &&
    (error.code === 'cancelled' || error.code === 'validation-failed')
  )
}
