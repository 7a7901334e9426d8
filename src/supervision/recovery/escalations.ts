import type { DependencyIncident } from '../../shared/node/supervision/dependencyIncident.ts'
import { untilCommitted } from '../untilCommitted.ts'
import { isSettled, type RecoveryBooks } from './RecoveryBooks.ts'

/** Whose records of urgent needs count: those of this opening of the workspace. */
export interface RecoverySession {
  sessionId: string
}

/** Why the user must be told of an incident now. */
export function effectiveEscalation(
  incident: DependencyIncident,
  { sessionId }: RecoverySession,
  now: Date,
): DependencyIncident['escalation'] {
  const { escalation, materialDemand } = incident
  if (isSettled(incident)) return 'none'
  if (escalation !== 'material-service-loss') return escalation
  const isPast = (time: string) => Date.parse(time) <= now.getTime()
  const isNeeded =
    materialDemand?.sessionId === sessionId &&
    !isPast(materialDemand.validUntil) &&
    [...materialDemand.evidence, ...(materialDemand.queued ?? [])].some(({ deadlineAt }) =>
      isPast(deadlineAt),
    )
  return isNeeded ? escalation : 'none'
}

/** Answers whether the caller is to tell the user: once for each reason, however many ask. */
export async function claimNotice(
  { store, clock, ...session }: RecoveryBooks & RecoverySession,
  incidentId: string,
) {
  const incident = await store.readSupervision('incident', incidentId)
  if (!incident || effectiveEscalation(incident, session, clock.now()) === 'none') return false
  const { escalation, acknowledgedEscalation, notifiedEscalation, materialDemand } = incident
  if (escalation === acknowledgedEscalation || escalation === notifiedEscalation) return false
  return store.commitSupervision({
    incident: { ...incident, revision: incident.revision + 1, notifiedEscalation: escalation },
    expectedRevisions: { [`incident:${incidentId}`]: incident.revision },
    expectedDemand: Object.fromEntries(
      (materialDemand?.queued ?? []).map((entry) => [entry.occurrenceId, entry.fingerprint]),
    ),
  })
}

/** The user has seen the present reason; only another one is worth a notice. */
export async function acknowledgeIncident({ store }: RecoveryBooks, incidentId: string) {
  await untilCommitted(async () => {
    const incident = await store.readSupervision('incident', incidentId)
    if (!incident || incident.acknowledgedEscalation === incident.escalation) return undefined
    return store.commitSupervision({
      incident: {
        ...incident,
        revision: incident.revision + 1,
        acknowledgedEscalation: incident.escalation,
      },
      expectedRevisions: { [`incident:${incidentId}`]: incident.revision },
    })
  })
}
