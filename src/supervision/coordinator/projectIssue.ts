/*
 * Works out what the user is shown for a stored notice, from the recoveries behind its targets.
 * Each target is traced to a failure, from there to a work, and on to that work's episode and
 * incident. Targets whose work has ended are dropped, and the rest get a supervision folded
 * together from their incidents. The pause check runs last, on the summary that results, and a
 * damaged record replaces the whole outcome with a notice that promises no automatic retry.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { DependencyIncident } from '../../shared/node/supervision/dependencyIncident.ts'
import type { RecoveryEpisode } from '../../shared/node/supervision/recoveryEpisode.ts'
import { hasEnded, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import type { ProblemSupervision, RoutineProblem } from '../../shared/records/routineProgress.ts'
import { pausedRecoveryText, recoveringText } from '../../shared/routines/interruptedRuns.ts'
import { narrowIssueTargets } from '../../shared/routines/narrowIssueTargets.ts'
import { routineProblemForFailure } from '../../shared/routines/routineProblem.ts'
import { delaySummary } from '../demand/findDelayIssues.ts'
import { effectiveEscalation } from '../recovery/escalations.ts'
import { episodeOf, incidentOf } from '../recovery/RecoveryBooks.ts'
import { remember } from '../recovery/remember.ts'
import { findFailure, type RecoveryTarget, targetsOf } from './findFailure.ts'
import { findRecoveryWork } from './findRecoveryWork.ts'
import type { RecoveryContext } from './RecoveryContext.ts'

interface Recovery {
  target: RecoveryTarget
  work: WorkRecord
  /**
   * Null for an ended work, whose episode isn't even looked up. Such a recovery can retire a
   * target but never counts as current.
   */
  episode: RecoveryEpisode | null
  incident: DependencyIncident | null
}

/** A notice with what recovery does about it. */
export async function projectIssue(context: RecoveryContext, issue: RoutineIssue) {
  try {
    // The await matters: without it a rejection would leave the try block, and the catch below
    // could not turn it into a damaged notice.
    return await withPause(context, await withRecovery(context, issue))
  } catch (failure) {
    const isDamaged = failure instanceof ProductError && failure.code === 'uncertain-outcome'
    // Only an uncertain outcome without a storage scope is shown on the notice itself; any other
    // failure goes on to the caller.
    if (!isDamaged || failure.detail.routineStorageScope) throw failure
    return asDamaged(issue)
  }
}

async function withRecovery(context: RecoveryContext, issue: RoutineIssue): Promise<RoutineIssue> {
  const targets = targetsOf(issue)
  const recoveries = await readRecoveries(context, issue, targets)
  // Also what is complete: the retry of a retry settles only the notice of its own source.
  const over = recoveries.filter(({ work }) => hasEnded(work))
  // A target yields at most one recovery, so equal counts mean that the work of every target has
  // ended. With two targets and one ended work, 1 is not 2 and the notice stays, narrowed to the
  // other target.
  if (over.length === targets.length) {
    return {
      ...issue,
      dismissed: true,
      recoveryState: 'retired',
      recovering: false,
      recoveryRunning: false,
      automaticRetryAt: null,
    }
  }
  // Targets for which no recovery was found stay in here too, so that the count below notices
  // them.
  const left = targets.filter((target) => !over.some((recovery) => recovery.target === target))
  const narrowed = over.length
    ? narrowIssueTargets(
        issue,
        left.filter((id) => id !== null),
      )
    : issue
  // With two targets left and an episode for only one of them, 1 < 2 and the notice goes back
  // without any supervision.
  const current = recoveries.filter(({ episode }) => episode !== null)
  const supervised = (problem: RoutineProblem, own: Recovery[]): RoutineProblem => {
    const supervision = describe(context, own)
    const isOverdue = supervision.materialImpact === 'material-service-loss'
    return { ...problem, ...(isOverdue && { summary: delaySummary(issue.routineId) }), supervision }
  }
  // Whatever nobody recovers still asks for the user.
  if (!narrowed.problem || current.length < left.length) return narrowed
  return {
    ...narrowed,
    ...(narrowed.targetRecovery && {
      targetRecovery: Object.fromEntries(
        Object.entries(narrowed.targetRecovery).map(([target, recovery]) => {
          const own = current.filter((one) => one.target === target)
          // A target without a problem of its own takes that of the notice, which the check above
          // has shown to be set; TypeScript doesn't carry that check into the callback.
          const problem = recovery.problem ?? narrowed.problem!
          return [target, { ...recovery, problem: supervised(problem, own) }]
        }),
      ),
    }),
    problem: supervised(narrowed.problem, current),
  }
}

/** What was cut off isn't recovered while the user has paused its routine. */
async function withPause({ isPaused }: RecoveryContext, issue: RoutineIssue) {
  // The summary is compared first, so the pause is looked up only for a notice that claims to be
  // recovering. Without an isPaused the text stays.
  const isUntrue = issue.summary === recoveringText && (await isPaused?.(issue.routineId))
  return isUntrue ? { ...issue, summary: pausedRecoveryText } : issue
}

async function readRecoveries(
  context: RecoveryContext,
  issue: RoutineIssue,
  targets: RecoveryTarget[],
): Promise<Recovery[]> {
  const { store } = context
  const readRun = remember((id) => store.occurrence(id))
  const readWorks = remember((id) => store.workForOccurrence(issue.workspaceId, id))
  const run = await readRun(issue.occurrenceId)
  // No recovery is reported without the run, and a notice that has targets then comes back
  // unchanged.
  if (!run) return []
  const found = await Promise.all(
    targets.map(async (target): Promise<Recovery | undefined> => {
      const failure = await findFailure(issue, target, run, readRun)
      // Looked up under the run that findFailure returns, which need not be the one the notice
      // names.
      const works = failure && (await readWorks(failure.run.occurrenceId))
      const work = works && (await findRecoveryWork(context, failure, works))?.work
      if (!work) return undefined
      const episode = hasEnded(work) ? null : await episodeOf(context, work)
      return { target, work, episode, incident: episode && (await incidentOf(context, episode)) }
    }),
  )
  return found.filter((recovery) => recovery !== undefined)
}

/** How the recoveries of a notice stand together; the worst of them counts. */
function describe(context: RecoveryContext, recoveries: Recovery[]): ProblemSupervision {
  // Several targets can be held up by one incident; keyed by id, it is counted and listed once.
  const incidents = [
    ...new Map(
      recoveries.flatMap(({ incident }) => (incident ? [[incident.id, incident]] : [])),
    ).values(),
  ]
  const now = context.clock.now()
  const escalated = incidents.filter(
    (incident) => effectiveEscalation(incident, context, now) !== 'none',
  )
  const isIn = (state: RecoveryEpisode['state']) =>
    recoveries.some(({ episode }) => episode?.state === state)
  const isBroken = incidents.some(({ state }) => state === 'open' || state === 'probing')
  const waiting = isBroken ? 'cooldown' : 'recovering'
  // The status goes by rank: escalated, reconcile, authorization, cooldown, recovering. One
  // episode in authorization beside an open incident gives authorization, and an escalated
  // incident would outrank both.
  const working = isIn('authorization') ? 'authorization' : waiting
  return {
    incidentIds: incidents.map(({ id }) => id),
    status: escalated.length ? 'escalated' : isIn('reconcile') ? 'reconcile' : working,
    userActionRequired: escalated.length > 0,
    acknowledged:
      escalated.length > 0 &&
      escalated.every(({ escalation, acknowledgedEscalation }) => {
        return acknowledgedEscalation === escalation
      }),
    materialImpact: escalated[0]?.escalation ?? 'none',
  }
}

/** The records behind the notice can't be trusted, so nothing is tried again by itself. */
function asDamaged(issue: RoutineIssue): RoutineIssue {
  const problem = routineProblemForFailure(issue.routineId, 'uncertain-outcome')
  // The default lets a notice without targetRecovery pass through the mapping below, which then
  // gives an empty object.
  const { targetRecovery = {} } = issue
  return {
    ...issue,
    problem,
    summary: problem.summary,
    code: 'operation-failed',
    retryable: false,
    recovering: false,
    automaticRetryAt: null,
    targetRecovery: Object.fromEntries(
      Object.entries(targetRecovery).map(([target, recovery]) => [
        target,
        { ...recovery, automaticRetry: false, problem },
      ]),
    ),
  }
}
