import type { AuthorizationChange } from '../../routines/RoutineRecovery.ts'
import type { DependencyIncident } from '../../shared/node/supervision/dependencyIncident.ts'
import { episodeOf, incidentOf, isSettled } from '../recovery/RecoveryBooks.ts'
import { dependencyResource, dependsOnAccount } from '../recovery/workDependencies.ts'
import type { RecoveryContext } from './RecoveryContext.ts'

/** After a change of accounts or permissions, access that was missing is looked for again. */
export function forgetVerdicts(
  context: RecoveryContext,
  workspaceId: string,
  change: AuthorizationChange,
) {
  return changeIncidents(context, workspaceId, change, withoutVerdict)
}

/** The user asks for something now: what was broken or refused may be back, of which Tavrin has not heard. */
export function lookAtOnce(
  context: RecoveryContext,
  workspaceId: string,
  change: AuthorizationChange,
) {
  return changeIncidents(context, workspaceId, change, (incident) => {
    // Access that was found to be back can be used at once.
    const unjudged = incident.authorizationPassed ? undefined : withoutVerdict(incident)
    if (incident.state !== 'open') return unjudged
    return { ...(unjudged ?? incident), nextProbeAt: context.clock.now().toISOString() }
  })
}

function withoutVerdict(incident: DependencyIncident): DependencyIncident | undefined {
  if (!incident.authorizationChecked && !incident.authorizationLease) return undefined
  return {
    ...incident,
    authorizationChecked: false,
    authorizationPassed: false,
    authorizationRevision: null,
    authorizationLease: null,
    probeLeaseUntil: null,
  }
}

async function changeIncidents(
  context: RecoveryContext,
  workspaceId: string,
  { providerId, accountKey, resource }: AuthorizationChange,
  change: (incident: DependencyIncident) => DependencyIncident | undefined,
) {
  const { store } = context
  const works = (await store.pendingWork(workspaceId)).filter(
    (work) =>
      work.checkpoint.recoveryTarget !== undefined &&
      work.providerId === providerId &&
      (!accountKey || dependsOnAccount(work, accountKey)) &&
      (!resource || dependencyResource(work) === resource),
  )
  for (const work of works) {
    const episode = await episodeOf(context, work)
    const incident = episode && (await incidentOf(context, episode))
    const changed = incident && !isSettled(incident) && change(incident)
    if (!changed) continue
    await store.commitSupervision({
      incident: { ...changed, revision: incident.revision + 1 },
      expectedRevisions: { [`incident:${incident.id}`]: incident.revision },
    })
  }
}
