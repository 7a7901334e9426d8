/*
 * Resets what incidents remember about access and the time of the next probe, so that a later
 * check asks again. It goes from the pending works to their episodes and on to incidents that
 * aren't settled. Each write depends on the revision that was read.
 */
import type { AuthorizationChange } from '../../routines/RoutineRecovery.ts'
import type { DependencyIncident } from '../../shared/node/supervision/dependencyIncident.ts'
import { isStillWaiting } from '../../shared/recoveryDelays.ts'
import { episodeOf, incidentOf, isSettled } from '../recovery/RecoveryBooks.ts'
import { dependencyResource, dependsOnAccount } from '../recovery/workDependencies.ts'
import type { RecoveryContext } from './RecoveryContext.ts'

/**
 * The user has changed or wants something: access that was missing is looked for again, and what was
 * broken is looked at now instead of hours later.
 */
export async function forgetVerdicts(
  context: RecoveryContext,
  workspaceId: string,
  { providerId, accountKey, resource }: AuthorizationChange,
  isMeant: (incident: DependencyIncident) => boolean = () => true,
) {
  const { store, clock } = context
  // The target is compared with undefined because null is a target too: it stands for the whole
  // step. Account and resource narrow the choice just when they are given.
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
    if (!incident || isSettled(incident)) continue
    const { authorizationChecked, authorizationLease } = incident
    // isMeant limits the access verdict alone; an open incident that waits gets its earlier probe
    // regardless.
    const isJudged = (authorizationChecked || authorizationLease !== null) && isMeant(incident)
    const isBroken = incident.state === 'open' && isStillWaiting(incident.nextProbeAt, clock.now())
    if (!isJudged && !isBroken) continue
    // Both parts may go into one write. A probe due at 18:00 is moved to now, and 18:00 is kept as
    // regularProbeAt.
    await store.commitSupervision({
      incident: {
        ...incident,
        revision: incident.revision + 1,
        ...(isBroken && {
          nextProbeAt: clock.now().toISOString(),
          regularProbeAt: incident.nextProbeAt,
        }),
        ...(isJudged && {
          authorizationChecked: false,
          authorizationPassed: false,
          authorizationRevision: null,
          authorizationLease: null,
          probeLeaseUntil: null,
        }),
      },
      expectedRevisions: { [`incident:${incident.id}`]: incident.revision },
    })
  }
}
