import type { DependencyIncident } from '../../shared/node/supervision/dependencyIncident.ts'
import { isStillWaiting, probeInterval } from '../../shared/recoveryDelays.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import { checkUnderLease, leaseMs } from './checkUnderLease.ts'
import { isSettled, type RecoveryBooks } from './RecoveryBooks.ts'

/**
 * Finds out whether something that is broken works again, when that is due or `isForced`. Answers
 * whether it does; false when somebody else is asking.
 */
export async function probeDependency(
  { store, clock }: RecoveryBooks & { clock: SystemClock },
  incidentId: string,
  check: (signal: AbortSignal) => Promise<boolean>,
  isForced = false,
) {
  const incident = await store.readSupervision('incident', incidentId)
  if (!incident || !isDue(incident, clock.now(), isForced)) return false
  const save = (changed: DependencyIncident, revision: number) =>
    store.commitSupervision({
      incident: changed,
      expectedRevisions: { [`incident:${incidentId}`]: revision },
    })
  const probing: DependencyIncident = {
    ...incident,
    revision: incident.revision + 1,
    state: 'probing',
    probeLeaseUntil: new Date(clock.now().getTime() + leaseMs).toISOString(),
  }
  if (!(await save(probing, incident.revision))) return false

  const isUsable = await checkUnderLease(clock, check)
  const now = clock.now()
  const regularAt = incident.regularProbeAt ?? incident.nextProbeAt
  // Whoever looks early, and in vain, puts off no other look.
  const isExtra = !isUsable && isStillWaiting(regularAt, now)
  const probeCount = probing.probeCount + Number(!isExtra)
  const probed: DependencyIncident = {
    ...probing,
    revision: probing.revision + 1,
    state: isUsable ? 'recovering' : 'open',
    probeCount,
    probeLeaseUntil: null,
    nextProbeAt: isExtra
      ? regularAt
      : new Date(now.getTime() + probeInterval(probeCount)).toISOString(),
    regularProbeAt: null,
  }
  return (await save(probed, probing.revision)) && isUsable
}

function isDue(incident: DependencyIncident, now: Date, isForced: boolean) {
  const { escalation, probeLeaseUntil, nextProbeAt, retryNotBefore } = incident
  return (
    !isSettled(incident) &&
    escalation !== 'authorization' &&
    !isStillWaiting(probeLeaseUntil, now) &&
    (retryNotBefore === null || Date.parse(retryNotBefore) <= now.getTime()) &&
    (isForced || !isStillWaiting(nextProbeAt, now))
  )
}
