import type { DependencyIncident } from '../../shared/node/supervision/dependencyIncident.ts'
import type { RecoveryContext } from '../coordinator/RecoveryContext.ts'
import { isSettled, withEscalation } from '../recovery/RecoveryBooks.ts'
import { untilCommitted } from '../untilCommitted.ts'
import type { OverdueRecovery } from './findOverdueRecoveries.ts'

/** Unless somebody renews it, an overdue result counts for so long. */
export const validityMs = 90_000

/** Notes which overdue results an incident holds up; without any, the user need no longer know. */
export async function recordOverdue(
  { store, clock, sessionId }: RecoveryContext,
  incidentId: string,
  recoveries: OverdueRecovery[],
) {
  await untilCommitted(async () => {
    const incident = await store.readSupervision('incident', incidentId)
    if (!incident || isSettled(incident)) return true
    if (!recoveries.length && !incident.materialDemand) return true
    const evidence = recoveries.map(({ work, demand }) => ({
      workId: work.id,
      generation: work.generation,
      kind: demand.kind,
      deadlineAt: new Date(demand.deadlineAt).toISOString(),
      evidenceRevision: demand.evidenceRevision,
    }))
    const validUntil = new Date(clock.now().getTime() + validityMs).toISOString()
    return store.commitSupervision({
      incident: {
        ...incident,
        ...escalationFor(incident, evidence.length > 0),
        revision: incident.revision + 1,
        materialDemand: evidence.length ? { sessionId, validUntil, evidence } : null,
      },
      expectedRevisions: { [`incident:${incidentId}`]: incident.revision },
    })
  })
}

/** Any other reason to tell the user comes first. */
function escalationFor({ escalation }: DependencyIncident, isOverdue: boolean) {
  if (escalation !== 'none' && escalation !== 'material-service-loss') return {}
  return withEscalation(isOverdue ? 'material-service-loss' : 'none')
}
