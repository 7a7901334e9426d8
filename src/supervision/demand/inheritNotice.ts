/*
 * Carries the notice marks of a queued-demand incident over to the incident of a work that is now
 * overdue. The queued incident is found by workspace and demand identity; without one, or without
 * marks on it, nothing is written. Otherwise the target incident is read afresh inside
 * untilCommitted, so each attempt builds on the revision it has just read.
 */
import type { RecoveryContext } from '../coordinator/RecoveryContext.ts'
import { untilCommitted } from '../untilCommitted.ts'
import type { OverdueRecovery } from './findOverdueRecoveries.ts'
import { queuedIncidentId } from './updateQueuedDemand.ts'

/** What the user was told while a run was waiting is not told again once it has failed. */
export async function inheritNotice(
  { store }: RecoveryContext,
  incidentId: string,
  { work, demand }: OverdueRecovery,
) {
  const { identity } = demand
  const queued =
    identity &&
    (await store.readSupervision('incident', queuedIncidentId(work.workspaceId, identity)))
  if (!queued) return
  const { notifiedEscalation, acknowledgedEscalation } = queued
  if (!notifiedEscalation && !acknowledgedEscalation) return
  await untilCommitted(async () => {
    const incident = await store.readSupervision('incident', incidentId)
    // A missing incident, or one escalated for another reason, keeps its own marks.
    if (incident?.escalation !== 'material-service-loss') return true
    if (incident.notifiedEscalation === incident.escalation) return true
    return store.commitSupervision({
      incident: {
        ...incident,
        revision: incident.revision + 1,
        notifiedEscalation,
        acknowledgedEscalation: incident.acknowledgedEscalation ?? acknowledgedEscalation,
      },
      expectedRevisions: { [`incident:${incidentId}`]: incident.revision },
    })
  })
}
