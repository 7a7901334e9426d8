import { latestTimestamp } from '../../shared/errors/latestTimestamp.ts'
import type { DependencyIncident } from '../../shared/node/supervision/dependencyIncident.ts'
import type { RecoveryEpisode } from '../../shared/node/supervision/recoveryEpisode.ts'
import type { RecoveryStrategy } from '../../shared/records/routineOccurrence.ts'
import { isStillWaiting } from '../../shared/recoveryDelays.ts'

/** What a recovering work does next; a strategy means that it tries again now, in that way. */
type RecoveryDecision =
  | { action: 'reconcile-effects' }
  | { action: 'request-user-action'; reason: 'authorization' }
  | { action: 'probe'; strategy: 'rediscover-capabilities' }
  | { action: 'wait'; until: string }
  | { action: AttemptStrategy }

type AttemptStrategy = Exclude<RecoveryStrategy, 'reconcile-effects'>

/** `isImmediate` when the user asked for the retry: only its provider can still make it wait. */
export function recoveryDecision(
  episode: RecoveryEpisode,
  incident: DependencyIncident | null,
  now: Date,
  isImmediate = false,
): RecoveryDecision {
  if (episode.state === 'reconcile') return { action: 'reconcile-effects' }
  if (episode.state === 'authorization') {
    return incident?.authorizationChecked
      ? { action: 'request-user-action', reason: 'authorization' }
      : probe
  }
  // A probe whose time has run out has proved nothing.
  const isBroken = incident?.state === 'open' || incident?.state === 'probing'
  const isBack = episode.state === 'cooldown' && incident?.state === 'recovering'
  const due = isBroken ? incident.nextProbeAt : isBack ? null : episode.nextEligibleAt
  const waits = [
    isImmediate ? null : due,
    incident?.state === 'probing' ? incident.probeLeaseUntil : null,
  ]
  const until = latestTimestamp(
    incident?.retryNotBefore,
    ...waits.filter((wait) => isStillWaiting(wait, now)),
  )
  if (until && Date.parse(until) > now.getTime()) return { action: 'wait', until }
  return isBroken ? probe : { action: nextStrategy(episode) }
}

const probe = { action: 'probe', strategy: 'rediscover-capabilities' } as const

const rotation: AttemptStrategy[] = [
  'split-batch',
  'isolate-target',
  'refresh-evidence',
  'repair-output',
]

/** Another strategy once the present one has failed in the same way as the attempt before. */
function nextStrategy({ strategy, failures }: RecoveryEpisode) {
  const [previous, last] = failures.slice(-2)
  const current = strategy === 'reconcile-effects' ? 'resume' : strategy
  if (!previous || !last || previous.shape !== last.shape || last.strategy !== strategy) {
    return current
  }
  return rotation[(rotation.indexOf(current) + 1) % rotation.length]!
}
