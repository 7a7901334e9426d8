/*
 * Decides from stored incidents and episodes whether a run has to wait for something that fails at
 * the moment. It derives dependency keys from the run's profile, first for the runtime and then
 * for source discovery, and the first key that is held up gives the wait. The keys have to be
 * built just as dependencyOf builds them, or the incidents would not be found. Nothing is written
 * here.
 */
import { usesRunProfile } from '../../shared/node/supervision/workIdentity.ts'
import { hasEnded } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { DependencyWait } from '../../shared/records/routineProgress.ts'
import { isLocalOnlyContinuation } from '../../shared/records/routines.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import { sourceResourceOfRoutine } from '../../shared/routines/sourceResourceOfRoutine.ts'
import { strategyOf } from '../recovery/decideRecovery.ts'
import {
  type DependencyRoute,
  incidentId,
  routeOfProfile,
  runtimeDependencyKey,
  sourceDependencyKey,
} from '../recovery/dependencyKeys.ts'
import { isSettled } from '../recovery/RecoveryBooks.ts'
import { recoveryDecision } from '../recovery/recoveryDecision.ts'
import { isOutputOnlyFailure, recordedProblem } from '../recovery/workDependencies.ts'
import { isAskedFor } from './authorizeRetry.ts'
import type { RecoveryContext } from './RecoveryContext.ts'

/**
 * The failure for which a run has to wait, so that not every run meets it: that of its AI account, or of
 * the search for the accounts that it would read.
 */
export async function findDependencyWait(
  context: RecoveryContext,
  run: RoutineOccurrence,
): Promise<DependencyWait | null> {
  const { requestedProfile: profile, workspaceId, routineIds } = run
  if (!profile || isLocalOnlyContinuation(run)) return null
  const own = routeOfProfile(workspaceId, profile)
  // With the own scope 'a' the list is ['', 'a'], so a failure noted without an account can hold
  // this run up too. With an empty own scope it is the active accounts, followed by ''.
  const accountScopes = [...(await otherAccounts(context, own)), own.accountScope]
  // Each scope is tried with both kinds of key, so two scopes take up to four lookups. The first
  // that is held ends the search.
  const findWait = async (keyOf: (route: DependencyRoute, isAuthorization: boolean) => string) => {
    for (const accountScope of accountScopes) {
      for (const isAuthorization of [false, true]) {
        const key = keyOf({ ...own, accountScope }, isAuthorization)
        const isHeld = await isHeldUp(context, run, key, profileOf(profile, accountScope))
        if (isHeld) return { incidentId: incidentId(workspaceId, key), reason: 'recovery' as const }
      }
    }
    return null
  }
  const wait = await findWait(runtimeDependencyKey)
  if (wait) return { ...wait, providerId: profile.providerId }
  const resource = sourceResourceOfRoutine(routineIds[0])
  if (!resource || !(await context.sources?.needsDiscovery(run))) return null
  return findWait((route, isAuthorization) =>
    sourceDependencyKey(route, resource, 'discovery', isAuthorization),
  )
}

/** While nobody was signed in, works had no account; their failures concern those that have one. */
async function otherAccounts({ store }: RecoveryContext, own: DependencyRoute) {
  if (own.accountScope) return ['']
  const { workspaceId, providerId, connectionId } = own
  const accounts = await store.activeRuntimeAccounts(workspaceId, providerId, connectionId)
  // The caller adds the own scope, which is the empty one here. Left in, it would have the same
  // keys checked twice.
  return accounts.filter((account) => account !== '')
}

function profileOf({ accountScope: _, ...profile }: RunProfile, accountScope: string): RunProfile {
  return accountScope ? { ...profile, accountScope } : profile
}

/** Whether a dependency fails at the moment, and none of the works that need it may be tried. */
async function isHeldUp(
  { store, clock }: RecoveryContext,
  run: RoutineOccurrence,
  dependencyKey: string,
  profile: RunProfile,
) {
  const { workspaceId } = run
  const incident = await store.readSupervision('incident', incidentId(workspaceId, dependencyKey))
  if (!incident) return false
  const now = clock.now()
  const { retryNotBefore } = incident
  // This date comes before all else: until it has passed, neither a settled incident nor a retry
  // that was asked for lets the run through.
  if (retryNotBefore !== null && Date.parse(retryNotBefore) > now.getTime()) return true
  // Access is back for all, whatever those that still wait for their turn have noted.
  if (isSettled(incident) || incident.authorizationPassed) return false

  const asked = isAskedFor(run) ? run.retry?.supervision?.workIds : undefined
  let isHeld = false
  for (const episode of await store.activeDependencyEpisodes(workspaceId, dependencyKey)) {
    const work = await store.readSupervision('work', episode.workId)
    const isOfProfile =
      work?.generation === episode.generation && !hasEnded(work) && usesRunProfile(work, profile)
    if (!isOfProfile) continue
    const problem = recordedProblem(work)
    const isOfOutput = problem && isOutputOnlyFailure(problem)
    // A read-only work that failed just in its output is no sign that others would fail too,
    // unless its episode waits for authorization.
    if (isOfOutput && work.effect === 'read-only' && episode.state !== 'authorization') continue
    const isImmediate = asked?.includes(work.id)
    // One work that may be tried now lets the run through, even if earlier ones were held. If no
    // episode gets as far as this, isHeld stays false and the run needn't wait either.
    if (strategyOf(recoveryDecision(episode, incident, now, isImmediate))) return false
    isHeld = true
  }
  return isHeld
}
