/*
 * Gathers the steps by which failed routine work is recovered, from planning a retry to projecting
 * issues with what is known of their recovery. The decisions are mostly left to helper functions,
 * which share one context with its store, clock, session id and Waits. A retry is narrowed by
 * authorize to certain works and one strategy, and start then claims just those from the run.
 * Reconciling opens a quiet period, which a change of authorization closes again.
 */
import { randomUUID } from 'node:crypto'
import type { HealthChoice } from '../../health/HealthPorts.ts'
import type { DemandImpact } from '../../routines/DemandImpact.ts'
import type {
  AuthorizationChange,
  PlanRequest,
  RoutineRecovery,
} from '../../routines/RoutineRecovery.ts'
import type { RecoveryProjection } from '../../routines/store/IssueReader.ts'
import type { DependencyIncident } from '../../shared/node/supervision/dependencyIncident.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import type { DependencyWait } from '../../shared/records/routineProgress.ts'
import { findDelayIssues } from '../demand/findDelayIssues.ts'
import { MaterialDemand } from '../demand/MaterialDemand.ts'
import { claimRecovery } from '../recovery/decideRecovery.ts'
import { acknowledgeIncident } from '../recovery/escalations.ts'
import { episodeOf } from '../recovery/RecoveryBooks.ts'
import { authorizeRetry, isAskedFor } from './authorizeRetry.ts'
import { checkDependency } from './checkDependency.ts'
import { findDependencyWait } from './findDependencyWait.ts'
import { findIntegrityIssues } from './findIntegrityIssues.ts'
import { forgetVerdicts } from './forgetVerdicts.ts'
import { noteChoice } from './noteChoice.ts'
import { planRecovery } from './planRecovery.ts'
import { projectIssue } from './projectIssue.ts'
import type { RecoveryContext } from './RecoveryContext.ts'
import { reconcileWorks } from './reconcileWorks.ts'
import { releaseSkippedRetry } from './releaseSkippedRetry.ts'
import { Waits } from './Waits.ts'
import { withLostChanges } from './withLostChanges.ts'

/** Decides how the failed work of an open workspace is made good, and tells how it stands. */
export class RecoveryCoordinator implements RoutineRecovery, RecoveryProjection {
  #context: RecoveryContext
  #demand: MaterialDemand

  constructor(needs: Omit<RecoveryContext, 'sessionId' | 'waits'>) {
    // The session id and Waits belong to this one instance. Waits starts with its end at 0, so
    // isResting is false until a period has begun.
    this.#context = { ...needs, sessionId: randomUUID(), waits: new Waits(needs.clock) }
    this.#demand = new MaterialDemand(this.#context)
  }

  isResting() {
    return this.#context.waits.isLasting
  }

  beforeDispatch(run: RoutineOccurrence) {
    return findDependencyWait(this.#context, run)
  }

  checkDependency(workspaceId: string, wait: DependencyWait) {
    return checkDependency(this.#context, workspaceId, wait)
  }

  plan(issue: RoutineIssue, run: RoutineOccurrence, request: PlanRequest) {
    return planRecovery(this.#context, issue, run, request)
  }

  admitRetry(run: RoutineOccurrence) {
    return this.#context.registry.admit(run)
  }

  authorize(run: RoutineOccurrence, issue: RoutineIssue) {
    return authorizeRetry(this.#context, run, issue)
  }

  /**
   * Claims the works of the retry one after another and gives false at the first whose claim
   * doesn't yield the planned strategy. A work or episode that can't be found counts as such a
   * mismatch, and so does a run without supervision, for which nothing is claimed.
   */
  async start(run: RoutineOccurrence) {
    const { supervision } = run.retry ?? {}
    for (const workId of supervision?.workIds ?? []) {
      const work = await this.#context.store.readSupervision('work', workId)
      const episode = work && (await episodeOf(this.#context, work))
      const claimed = episode && (await claimRecovery(this.#context, episode.id, isAskedFor(run)))
      if (claimed !== supervision?.strategy) return false
    }
    return supervision !== undefined
  }

  releaseSkippedAdmission(run: RoutineOccurrence) {
    return releaseSkippedRetry(this.#context, run)
  }

  reconcile(workspaceId: string) {
    // Has to come before the works are looked at. endAt can only shorten an open period, and a
    // later begin would overwrite an earlier end with the full five minutes.
    this.#context.waits.begin()
    return reconcileWorks(this.#context, workspaceId)
  }

  async authorizationChanged(workspaceId: string, change: AuthorizationChange) {
    // Reconcile opens a new quiet period, so end has to follow it; the other way round, isResting
    // could stay true for minutes after the change.
    await this.reconcile(workspaceId)
    await forgetVerdicts(this.#context, workspaceId, change)
    this.#context.waits.end()
  }

  async lookAgain(workspaceId: string, change: AuthorizationChange) {
    // Access that was found to be back can be used at once.
    const isMissing = ({ authorizationPassed }: DependencyIncident) => !authorizationPassed
    await forgetVerdicts(this.#context, workspaceId, change, isMissing)
    this.#context.waits.end()
  }

  async project(issues: RoutineIssue[], workspaceId: string) {
    const projected = await Promise.all(issues.map((issue) => projectIssue(this.#context, issue)))
    return this.recoveryEvidence(projected, workspaceId)
  }

  async recoveryEvidence(issues: RoutineIssue[], workspaceId: string) {
    // Integrity issues are derived from the given ones, and both kinds then pass through
    // withLostChanges. Delay issues skip that step and come last.
    const unproved = await findIntegrityIssues(this.#context, workspaceId, issues)
    const named = [...issues, ...unproved].map((issue) => withLostChanges(this.#context, issue))
    return [...(await Promise.all(named)), ...(await findDelayIssues(this.#context, workspaceId))]
  }

  /** Told in each pass of all results that somebody needs by a time. */
  updateDemand(workspaceId: string, impacts: DemandImpact[]) {
    return this.#demand.update(workspaceId, impacts)
  }

  beforeChoice(choice: HealthChoice) {
    return noteChoice(this.#context, choice)
  }

  async acknowledge(incidentIds: string[]) {
    // Each id is taken once, in order; an error leaves the ids after it untouched.
    for (const id of new Set(incidentIds)) await acknowledgeIncident(this.#context, id)
  }
}
