/*
 * Turns overdue results of queued runs into one incident per workspace and identity, and into
 * dispatch demand on the runs themselves. Impacts are first narrowed to runs that are still
 * current, then grouped by incident id. Incidents without a group are retired before the remaining
 * groups are renewed, and demand is written last. The incident and the demand share one validity
 * time, so both lapse together unless a later pass renews them.
 */
import type { DemandImpact } from '../../routines/DemandImpact.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import {
  type DependencyIncident,
  dependencyIncidentSchema,
  type QueuedDemandEntry,
} from '../../shared/node/supervision/dependencyIncident.ts'
import { isQueuedDemandCurrent } from '../../shared/node/supervision/queuedDemand.ts'
import type { RoutineDispatch } from '../../shared/records/routineOccurrence.ts'
import type { RecoveryContext } from '../coordinator/RecoveryContext.ts'
import { claimNotice } from '../recovery/escalations.ts'
import { validityMs } from './recordOverdue.ts'

/**
 * The id is computed from the identity alone, so later passes and inheritNotice reach the same
 * incident without a search.
 */
export function queuedIncidentId(workspaceId: string, identity: string) {
  return `${workspaceId}:queued-demand:${sha256Hex(identity)}`
}

/** Puts waiting runs whose results are overdue before others, and tells the user of them once. */
export async function updateQueuedDemand(
  context: RecoveryContext,
  workspaceId: string,
  impacts: DemandImpact[],
) {
  const { store, clock } = context
  const groups = new Map<string, QueuedDemandEntry[]>()
  for (const entry of await findOverdueRuns(context, workspaceId, impacts)) {
    const id = queuedIncidentId(workspaceId, entry.identity)
    groups.set(id, [...(groups.get(id) ?? []), entry])
  }
  // Retiring comes first because it clears the demand of its runs. A run that is also in a current
  // group gets its demand back in the last loop; the other way round it would lose it.
  for (const incident of await store.queuedIncidents(workspaceId)) {
    if (!groups.has(incident.id)) await retire(context, incident)
  }
  const validUntil = new Date(clock.now().getTime() + validityMs).toISOString()
  const urgent = new Map<string, QueuedDemandEntry>()
  for (const [id, entries] of groups) {
    // A group whose commit did not go through gets neither a notice nor demand in this pass.
    if (!(await renew(context, { id, workspaceId }, entries, validUntil))) continue
    for (const entry of entries) {
      // One run can be in several groups but holds a single demand, so its most urgent entry is
      // kept.
      const other = urgent.get(entry.occurrenceId)
      if (!other || isMoreUrgent(entry, other)) urgent.set(entry.occurrenceId, entry)
    }
    // The first entry exists because a group is only created together with one.
    if (await claimNotice(context, id)) context.notify(entries[0]!.occurrenceId)
  }
  for (const entry of urgent.values()) {
    const { kind, deadlineAt } = entry
    await prioritize(context, entry, { kind, deadlineAt, expiresAt: validUntil })
  }
}

async function findOverdueRuns(
  { store, clock }: RecoveryContext,
  workspaceId: string,
  impacts: DemandImpact[],
) {
  const found: QueuedDemandEntry[] = []
  for (const impact of impacts) {
    if (!('occurrenceId' in impact)) continue
    // A deadline exactly at the present moment already counts as overdue.
    if (Date.parse(impact.deadlineAt) > clock.now().getTime()) continue
    const run = await store.occurrence(impact.occurrenceId)
    const entry = {
      ...impact,
      generation: run?.generation ?? 0,
      deadlineAt: new Date(impact.deadlineAt).toISOString(),
    }
    if (isQueuedDemandCurrent(run, entry, workspaceId)) found.push(entry)
  }
  return found
}

/** A result for a meeting comes before one that is only old. */
function isMoreUrgent(one: QueuedDemandEntry, other: QueuedDemandEntry) {
  // A deliverable due at 10:00 goes before another kind due at 08:00; only within one kind does
  // the earlier deadline decide. On a tie the entry found first stays.
  if (one.kind !== other.kind) return one.kind === 'deliverable'
  return Date.parse(one.deadlineAt) < Date.parse(other.deadlineAt)
}

async function renew(
  { store, clock, sessionId }: RecoveryContext,
  { id, workspaceId }: Pick<DependencyIncident, 'id' | 'workspaceId'>,
  queued: QueuedDemandEntry[],
  validUntil: string,
) {
  const stored = await store.readSupervision('incident', id)
  const now = clock.now().toISOString()
  // An obsolete incident that returns gets a new opening time but keeps its notice marks. The
  // revision starts at 0 without a stored incident.
  const incident = dependencyIncidentSchema.parse({
    id,
    workspaceId,
    dependencyKey: 'queued-demand',
    revision: stored ? stored.revision + 1 : 0,
    state: 'recovering',
    openedAt: stored && stored.state !== 'obsolete' ? stored.openedAt : now,
    failureTimes: [],
    probeCount: 0,
    nextProbeAt: now,
    probeLeaseUntil: null,
    authorizationChecked: false,
    escalation: 'material-service-loss',
    acknowledgedEscalation: stored?.acknowledgedEscalation ?? null,
    notifiedEscalation: stored?.notifiedEscalation ?? null,
    materialDemand: { sessionId, validUntil, evidence: [], queued },
  })
  // The fingerprints tie the incident to the runs as they were read, not only to its own revision.
  return store.commitSupervision({
    incident,
    expectedRevisions: { [`incident:${id}`]: stored?.revision ?? null },
    expectedDemand: Object.fromEntries(
      queued.map((entry) => [entry.occurrenceId, entry.fingerprint]),
    ),
  })
}

async function retire(context: RecoveryContext, incident: DependencyIncident) {
  const { store, clock } = context
  const { id, revision, materialDemand } = incident
  await store.commitSupervision({
    incident: {
      ...incident,
      revision: revision + 1,
      state: 'obsolete',
      settledAt: clock.now().toISOString(),
    },
    expectedRevisions: { [`incident:${id}`]: revision },
  })
  for (const entry of materialDemand?.queued ?? []) await prioritize(context, entry, null)
}

/** Does nothing for a run that has begun, or has changed. */
function prioritize(
  { store }: RecoveryContext,
  { occurrenceId, fingerprint }: QueuedDemandEntry,
  demand: RoutineDispatch['demand'] | null,
) {
  return store.commitSupervision({
    dispatchDemand: { occurrenceId, demand },
    expectedDemand: { [occurrenceId]: fingerprint },
    expectedRevisions: {},
  })
}
