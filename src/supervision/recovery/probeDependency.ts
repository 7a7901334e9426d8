/*
 * Checks whether a broken dependency is usable again, with two commits around the check. The first
 * marks the incident as probing and takes a lease, so of several callers that read the same
 * revision only one goes on to check. The second stores the result, clears the lease and sets the
 * next probe time. A change to the incident in between makes the second commit fail, and the
 * answer is then false whatever the check found.
 */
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
  // The time is read again because the check may have taken a while.
  const now = clock.now()
  const regularAt = incident.regularProbeAt ?? incident.nextProbeAt
  // A forced probe can come before the regular one. If that is due at 09:00 and this one ends at
  // 08:30, it counts as early and 09:00 stays the next time.
  const isEarly = isStillWaiting(regularAt, now)
  const probed: DependencyIncident = {
    ...probing,
    revision: probing.revision + 1,
    state: isUsable ? 'recovering' : 'open',
    probeCount: probing.probeCount + 1,
    earlyProbes: (probing.earlyProbes ?? 0) + Number(isEarly),
    probeLeaseUntil: null,
    regularProbeAt: isEarly ? regularAt : null,
  }
  probed.nextProbeAt = nextProbeAt(probed, now)
  return (await save(probed, probing.revision)) && isUsable
}

/** When to look again at what is broken now. */
export function nextProbeAt(
  { probeCount, earlyProbes = 0, regularProbeAt = null }: DependencyIncident,
  now: Date,
) {
  // Early probes do not lengthen the interval either: 5 probes of which 2 were early give
  // probeInterval(3).
  if (regularProbeAt && isStillWaiting(regularProbeAt, now)) return regularProbeAt
  return new Date(now.getTime() + probeInterval(probeCount - earlyProbes)).toISOString()
}

/**
 * Force skips only the regular probe time. A settled incident, one that needs the user's
 * authorization, a running lease and a wait asked for by the provider still hold a probe back.
 */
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
