import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { DependencyIncident } from '../../shared/node/supervision/dependencyIncident.ts'
import type { RecoveryEpisode } from '../../shared/node/supervision/recoveryEpisode.ts'
import { usesRunProfile } from '../../shared/node/supervision/workIdentity.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { type RoutineProblem, routineProblemSchema } from '../../shared/records/routineProgress.ts'
import { isLocalOnlyContinuation } from '../../shared/records/routines.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { SourceDeferral } from '../../shared/records/sources.ts'
import { routineTitle } from '../../shared/routines/BuiltInRoutines.ts'
import { isAskedFor } from '../../shared/routines/occurrenceAdmission.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import {
  accountScope,
  incidentId,
  routeOfProfile,
  sourceDependencyKey,
} from '../recovery/dependencyKeys.ts'
import { recoveryDecision } from '../recovery/recoveryDecision.ts'
import {
  dependencyResource,
  dependsOnAccount,
  isDiscoveryScoped,
  isOutputOnlyFailure,
} from '../recovery/workDependencies.ts'

/** A source that a turn wants to read; without an account, it wants to find the accounts. */
type SourceRead = Pick<SourceDeferral, 'resource' | 'accountId'>

/** The failure that already keeps a source from being read, and who recovers it. */
interface Blocker {
  work: WorkRecord
  episode: RecoveryEpisode
  problem: RoutineProblem
}

const blockingProblemSchema = routineProblemSchema.omit({
  deferredFrom: true,
  supervision: true,
  automaticRetry: true,
  automaticRetryTargetIds: true,
})

/** Keeps routines from a source whose failure another work is already recovering. */
export class SourceAccessGate {
  #store: RoutineStore
  #clock: Pick<SystemClock, 'now'>

  constructor(store: RoutineStore, clock: Pick<SystemClock, 'now'>) {
    this.#store = store
    this.#clock = clock
  }

  forOccurrence(run: RoutineOccurrence) {
    return {
      beforeRead: (read: SourceRead) => this.beforeRead(run, read),
      beforeDiscovery: (resource: SourceRead['resource']) =>
        this.beforeRead(run, { resource, accountId: null }),
    }
  }

  /** Answers null when the read may begin, else the problem to report in its place. */
  async beforeRead(run: RoutineOccurrence, read: SourceRead): Promise<RoutineProblem | null> {
    if (isLocalOnlyContinuation(run)) {
      throw new ProductError('cancelled', 'This local routine turn cannot read a provider.')
    }
    const { requestedProfile: profile } = run
    if (!profile) {
      const message = 'Source acquisition requires an admitted provider identity.'
      throw new ProductError('cancelled', message)
    }
    for (const isAuthorization of [true, false]) {
      const scope = read.accountId === null ? 'discovery' : accountScope(read.accountId)
      const route = routeOfProfile(run.workspaceId, profile)
      const key = sourceDependencyKey(route, read.resource, scope, isAuthorization)
      const incident = await this.#store.readSupervision(
        'incident',
        incidentId(run.workspaceId, key),
      )
      if (!incident || !this.#mayBlock(incident, isAuthorization)) continue
      const blocker = await this.#findBlocker(incident, profile, read)
      if (!blocker || !this.#blocks(incident, blocker, isAuthorization)) continue
      if (isAuthorization && asksAnew(run, blocker)) continue
      const problem = describe(incident, blocker, read, isAuthorization)
      // The history of this run would else tell of another routine.
      const [other, own] = [blocker.work.routineId, run.routineIds[0]!].map(routineTitle)
      return { ...problem, summary: problem.summary.replace(other!, own!) }
    }
    return null
  }

  /** Whether the provider has asked not to be bothered before a time that is still to come. */
  #isHeldOff({ retryNotBefore }: DependencyIncident) {
    return retryNotBefore !== null && Date.parse(retryNotBefore) > this.#clock.now().getTime()
  }

  #mayBlock(incident: DependencyIncident, isAuthorization: boolean) {
    if (this.#isHeldOff(incident)) return true
    // Whoever is still refused is so for a reason of its own.
    if (isAuthorization && incident.readAt) return false
    if (incident.state !== 'obsolete') return incident.state !== 'resolved'
    // Access that was never found to be back is still missing, whoever gave up on it.
    return isAuthorization && !incident.authorizationPassed
  }

  async #findBlocker(
    incident: DependencyIncident,
    profile: RunProfile,
    read: SourceRead,
  ): Promise<Blocker | null> {
    const { workspaceId, dependencyKey, retryNotBefore } = incident
    const episode = await this.#store.dependencyEvidence(workspaceId, dependencyKey)
    if (!episode) {
      if (!this.#isHeldOff(incident)) return null
      throw new ProductError(
        'runtime-unavailable',
        "The provider's retry window has not elapsed.",
        {
          failure: { stage: 'read', code: 'rate-limit', count: 1, retryNotBefore },
        },
      )
    }
    const work = await this.#store.readSupervision('work', episode.workId)
    const isOfRead =
      work?.workspaceId === workspaceId &&
      usesRunProfile(work, profile) &&
      concerns(work, read) &&
      episode.generation <= work.generation
    if (!isOfRead) throw uncertain('Account dependency identity is unavailable.')
    const problem = blockingProblemSchema.safeParse(work.checkpoint.recoveryProblem).data
    if (!problem) throw uncertain('Account dependency cause is unavailable.')
    return { work, episode, problem }
  }

  #blocks(incident: DependencyIncident, { episode, problem }: Blocker, isAuthorization: boolean) {
    if (this.#isHeldOff(incident)) return true
    if (!isAuthorization && isOutputOnlyFailure(problem)) return false
    if (isAuthorization && !incident.authorizationPassed) return true
    const { action } = recoveryDecision(episode, incident, this.#clock.now())
    return blockingActions.has(action)
  }
}

/**
 * Whether the user has asked for a run since access was refused. It may have been given back where Tavrin
 * doesn't see it, such as on the provider's own page.
 */
function asksAnew(run: RoutineOccurrence, { work, episode }: Blocker) {
  const refusedAt = work.checkpoint.failureObservedAt ?? episode.failures.at(-1)?.at
  const askedAt = run.dispatch?.queuedAt ?? run.scheduledFor
  return isAskedFor(run) && Date.parse(askedAt) > Date.parse(String(refusedAt))
}

const blockingActions = new Set<string>([
  'wait',
  'probe',
  'request-user-action',
  'reconcile-effects',
])

function concerns(work: WorkRecord, { resource, accountId }: SourceRead) {
  if (dependencyResource(work) !== resource) return false
  return accountId === null ? isDiscoveryScoped(work, resource) : dependsOnAccount(work, accountId)
}

function describe(
  { id, revision, retryNotBefore }: DependencyIncident,
  { work, episode, problem }: Blocker,
  { resource, accountId }: SourceRead,
  isAuthorization: boolean,
): RoutineProblem {
  const observedAt = episode.failures.at(-1)?.at
  if (!observedAt) throw uncertain('Account dependency observation is unavailable.')
  const { sourceAccess } = problem
  return {
    ...problem,
    // Whoever waits wants the account as it is now, whoever's it was when it failed.
    ...(sourceAccess && { sourceAccess: { ...sourceAccess, identityRevision: null } }),
    automaticRetry: !isAuthorization,
    ...(retryNotBefore && { retryNotBefore }),
    deferredFrom: {
      accountId,
      resource,
      observedAt,
      workId: work.id,
      generation: episode.generation,
      episodeId: episode.id,
      incidentId: id,
      incidentRevision: revision,
    },
  }
}

function uncertain(message: string) {
  return new ProductError('uncertain-outcome', message)
}
