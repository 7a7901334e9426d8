/*
 * Marks open incidents of a source as read once a run has observed that source after the incident
 * began. Observations are collected from the step receipts, each is turned into the key of its
 * incident, and the incident gets a read time and the routines that read it. It stays open here;
 * only these two notes change.
 */
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { routineNeedsAttention } from '../../shared/routines/stepReceipts.ts'
import {
  accountScope,
  incidentId,
  routeOfProfile,
  sourceDependencyKey,
} from '../recovery/dependencyKeys.ts'
import { untilCommitted } from '../untilCommitted.ts'
import type { TurnContext } from './TurnContext.ts'

/** A source that a run has read is open to all, though another routine was refused before. */
export async function noteSourceReads({ store }: TurnContext, run: RoutineOccurrence) {
  const { workspaceId, requestedProfile: profile, stepReceipts } = run
  if (!profile) return
  const route = routeOfProfile(workspaceId, profile)
  const reads = stepReceipts.flatMap(({ sourceObservations = [], captureReceipt }) => [
    ...sourceObservations,
    ...(captureReceipt?.sourceObservations ?? []),
  ])
  // If a step needs attention, no routine is named as a reader, though the read time may still be
  // noted.
  const readers = stepReceipts.some(routineNeedsAttention) ? [] : run.routineIds
  for (const { access, observedAt } of reads) {
    const { resource, accountId } = access
    if (accountId === null) continue
    const key = sourceDependencyKey(route, resource, accountScope(accountId), true)
    await untilCommitted(async () => {
      const incident = await store.readSupervision('incident', incidentId(workspaceId, key))
      // An observation from the very moment the incident opened doesn't count; it must be later.
      const isSince =
        incident &&
        incident.state !== 'resolved' &&
        Date.parse(observedAt) > Date.parse(incident.openedAt)
      if (!isSince) return 'known'
      const { id, revision, readBy = [] } = incident
      const added = readers.filter((routineId) => !readBy.includes(routineId))
      if (incident.readAt && !added.length) return 'known'
      // The first read time is kept, and later readers are only added to the list.
      const readAt = incident.readAt ?? new Date(observedAt).toISOString()
      return store.commitSupervision({
        incident: { ...incident, revision: revision + 1, readAt, readBy: [...readBy, ...added] },
        expectedRevisions: { [`incident:${id}`]: revision },
      })
    })
  }
}
