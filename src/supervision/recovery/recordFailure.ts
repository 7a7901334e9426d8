/*
 * Stores a failure as one commit over three records: the work, its recovery episode and the
 * incident of the dependency that failed. The incident's id comes from workspace and dependency
 * key, so works failing on the same thing share it, while attempts are counted per episode. The
 * order matters: attempts are counted first, their number helps decide whether the incident opens,
 * and the incident then sets how long the episode and the work wait. A deferred work passes
 * through the same steps but adds neither an attempt nor a failure time.
 */
import { latestTimestamp } from '../../shared/errors/latestTimestamp.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import {
  type DependencyIncident,
  dependencyIncidentSchema,
} from '../../shared/node/supervision/dependencyIncident.ts'
import type { RecoveryEpisode } from '../../shared/node/supervision/recoveryEpisode.ts'
import { hasEnded, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineProblem } from '../../shared/records/routineProgress.ts'
import { isStillWaiting, retryDelay } from '../../shared/recoveryDelays.ts'
import { untilCommitted } from '../untilCommitted.ts'
import { incidentId } from './dependencyKeys.ts'
import { newEpisode } from './newEpisode.ts'
import { nextProbeAt } from './probeDependency.ts'
import { episodeOf, isSettled, type RecoveryBooks } from './RecoveryBooks.ts'
import { currentRetryWindow } from './reserveRetry.ts'

export interface FailureReport {
  workId: string
  /** Names this failure, so that it counts once however often it is reported. */
  revision: string
  /** What has failed. */
  dependencyKey: string
  /** `authorization`: only the user can help. `uncertain-effects`: nothing may be tried again yet. */
  cause: 'transient' | 'authorization' | 'uncertain-effects'
  /** Equal for failures of one kind. */
  shape: string
  evidenceRevision: string
  problem?: RoutineProblem
  /** The AI account could not even be reached. */
  isRuntimePreparation?: boolean
  /**
   * When the failure was seen, which can be earlier than its report. Without it, a refusal is
   * never judged to be older than a successful access check.
   */
  observedAt?: string
  /** The tries that the run has already made. */
  localAttempts?: number
}

/** Within this time, so many failures mean that something is broken. */
const failureWindowMs = 5 * 60_000
/**
 * The third failure inside the window opens the incident, whichever works they came from.
 */
const mostFailures = 3
/**
 * Tries beyond this number open the incident even when the failures lie too far apart for the
 * window.
 */
const mostTries = 3
const mostKept = 32

/** Writes a failure down: what its work waits for, and how long. */
export async function recordFailure(
  books: RecoveryBooks,
  report: FailureReport,
): Promise<RecoveryEpisode> {
  // The callback reads all records itself, so another run of it starts from fresh revisions and
  // not from those that lost.
  const episode = await untilCommitted(() => record(books, report))
  if (episode) return episode
  throw new ProductError('conflict', 'Recovery state changed; retry from its current revision.')
}

async function record(books: RecoveryBooks, report: FailureReport) {
  const { store, clock } = books
  const work = await store.readSupervision('work', report.workId)
  if (!work || hasEnded(work)) {
    throw new ProductError('cancelled', 'This work no longer needs recovery.')
  }
  const stored = await episodeOf(books, work)
  // The work keeps the revision of its last recorded failure. The same report again returns the
  // stored episode unchanged, so nothing is counted twice.
  if (stored && work.expectedRevisions.failure === report.revision) return stored

  const now = clock.now()
  const id = incidentId(work.workspaceId, report.dependencyKey)
  const storedIncident = await store.readSupervision('incident', id)
  // A settled incident does not lend its history to a new failure: counts, probe times and notices
  // start afresh.
  const known = storedIncident && !isSettled(storedIncident) ? storedIncident : null
  const live = known && (report.problem?.deferredFrom ? known : lostAnew(known, work))
  const attempt = countAttempt(stored ?? newEpisode(work, now), report, live)
  // The revision goes on from the stored record even when the content is new, as both share one
  // id. After a settled incident at revision 6, the fresh one is saved as 7.
  const incident = {
    ...incidentAfter(work, live ?? newIncident(work, report, now), report, attempt.tries, now),
    revision: storedIncident ? storedIncident.revision + 1 : 0,
  }
  const othersTurn = await nextTurnOfOthers(books, report)
  const episode: RecoveryEpisode = {
    ...attempt.episode,
    revision: stored ? stored.revision + 1 : 0,
    ...stateAfter(report, incident, { ...attempt, othersTurn }, now),
  }
  const isSaved = await store.commitSupervision({
    work: workAfter(work, report, episode),
    episode,
    incident,
    expectedRevisions: {
      [`work:${work.id}`]: work.revision,
      [`episode:${episode.id}`]: stored?.revision ?? null,
      [`incident:${id}`]: storedIncident?.revision ?? null,
    },
  })
  return isSaved && episode
}

/** Who is refused what it has read since is a new matter, even if the user has put the old one away. */
function lostAnew(incident: DependencyIncident, { routineId }: WorkRecord): DependencyIncident {
  const { readBy = [] } = incident
  // claimNotice stays silent while the escalation equals the one acknowledged or notified.
  // Clearing both lets the same reason be told again, and taking the routine out of readBy makes
  // this happen once per regained access.
  if (!readBy.includes(routineId)) return incident
  return {
    ...incident,
    readBy: readBy.filter((reader) => reader !== routineId),
    acknowledgedEscalation: null,
    notifiedEscalation: null,
  }
}

/** When the work tries again, if that is still to come, for whose failure this one was kept from trying. */
async function nextTurnOfOthers({ store, clock }: RecoveryBooks, { problem }: FailureReport) {
  const { deferredFrom } = problem ?? {}
  const other = deferredFrom && (await store.readSupervision('episode', deferredFrom.episodeId))
  return other && isStillWaiting(other.nextEligibleAt, clock.now()) ? other.nextEligibleAt : null
}

function countAttempt(
  episode: RecoveryEpisode,
  { dependencyKey, localAttempts = 0, problem }: FailureReport,
  incident: DependencyIncident | null,
) {
  // The window is worked out before this failure is added, so after a successful probe the failure
  // counts as the first try of the new window.
  const retryWindow = currentRetryWindow({ ...episode, dependencyKey }, incident)
  const counted = {
    ...episode,
    dependencyKey,
    retryWindow,
    // Whoever was kept from trying has used up no attempt.
    attempts: episode.attempts + Number(!problem?.deferredFrom),
    localAttempts: Math.max(episode.localAttempts, localAttempts),
  }
  // With 2 attempts, 1 local attempt and a base of 3 set by a probe, this failure makes 3 + 1 - 3
  // = 1 try. Without a probe the base is 0 and the result is 4, which opens the incident.
  const tries = counted.attempts + counted.localAttempts - retryWindow.baseAttempts
  return { episode: counted, tries }
}

/**
 * Starts as `recovering`, since one transient failure does not prove the dependency broken;
 * incidentAfter decides right afterwards whether it opens.
 */
function newIncident(work: WorkRecord, { dependencyKey }: FailureReport, now: Date) {
  const { workspaceId } = work
  return dependencyIncidentSchema.parse({
    id: incidentId(workspaceId, dependencyKey),
    workspaceId,
    dependencyKey,
    revision: 0,
    state: 'recovering',
    openedAt: now.toISOString(),
    failureTimes: [],
    probeCount: 0,
    nextProbeAt: now.toISOString(),
    probeLeaseUntil: null,
    authorizationChecked: false,
    escalation: 'none',
    acknowledgedEscalation: null,
    notifiedEscalation: null,
  })
}

function incidentAfter(
  work: WorkRecord,
  incident: DependencyIncident,
  { cause, problem, observedAt }: FailureReport,
  tries: number,
  now: Date,
): DependencyIncident {
  const since = now.getTime() - failureWindowMs
  // At 08:06 a failure from 08:00 has left the five-minute window, while one from 08:01 still
  // counts.
  const failureTimes = [
    ...incident.failureTimes.filter((at) => Date.parse(at) >= since),
    ...(problem?.deferredFrom ? [] : [now.toISOString()]),
  ].slice(-mostKept)
  const isOfAccess = cause === 'authorization'
  const isOutdated = isOfAccess && wasAccessBack(work, incident, observedAt)
  // Authorization and uncertain effects open the incident at the first failure; only transient
  // ones need to add up.
  const isBroken = cause !== 'transient' || failureTimes.length >= mostFailures || tries > mostTries
  // An incident that is already broken keeps its probe time. Otherwise a steady run of failures
  // would keep moving the probe away.
  const isAlreadyBroken = incident.state === 'open' || incident.state === 'probing'
  const retryNotBefore = latestTimestamp(incident.retryNotBefore, problem?.retryNotBefore) ?? null
  return {
    ...incident,
    state: isOutdated ? 'recovering' : isBroken ? 'open' : incident.state,
    failureTimes,
    retryNotBefore,
    nextProbeAt: latestTimestamp(
      retryNotBefore,
      isAlreadyBroken ? incident.nextProbeAt : nextProbeAt(incident, now),
    )!,
    // Whoever refuses after a check would pass the next one as well: only a change can help.
    ...(isOfAccess &&
      incident.authorizationChecked &&
      !problem?.deferredFrom &&
      work.expectedRevisions.authorization === incident.authorizationRevision && {
        authorizationPassed: false,
        authorizationLease: null,
        escalation: 'authorization',
      }),
    ...(cause === 'uncertain-effects' && { escalation: 'integrity' }),
  }
}

/** Whether access was found to be back after a failure was seen. A work that was tried since knows better. */
function wasAccessBack(
  { expectedRevisions }: WorkRecord,
  { authorizationPassed, authorizationObservedAt, authorizationRevision }: DependencyIncident,
  observedAt: string | undefined,
) {
  // Equal revisions mean that the work was refused with the access that passed, so its refusal is
  // not outdated however early it was seen.
  return (
    authorizationPassed &&
    expectedRevisions.authorization !== authorizationRevision &&
    !!authorizationObservedAt &&
    !!observedAt &&
    Date.parse(observedAt) <= Date.parse(authorizationObservedAt)
  )
}

function stateAfter(
  { cause, shape, evidenceRevision, problem }: FailureReport,
  incident: DependencyIncident,
  { episode, tries, othersTurn }: ReturnType<typeof countAttempt> & { othersTurn: string | null },
  now: Date,
): Partial<RecoveryEpisode> {
  const isOpen = incident.state === 'open'
  // Used only while the incident is not open. Once it is, trying before the next probe would be
  // pointless, so the probe time takes its place.
  const retryAt = new Date(now.getTime() + retryDelay(episode.id, tries)).toISOString()
  const waiting = isOpen ? 'cooldown' : 'recovering'
  const { strategy, measurement } = episode
  // The latest of all waits wins, so a provider's wait or another work's turn can lengthen the
  // delay but never shorten it. `cooldown` lets recoveryDecision go on at once when the incident
  // turns to `recovering`, without sitting out nextEligibleAt.
  return {
    evidenceRevision,
    implementationRevision: 'supervised-dispatch-1',
    strategy: cause === 'uncertain-effects' ? 'reconcile-effects' : strategy,
    // Whoever was kept from a source keeps no other from it.
    ...(!problem?.deferredFrom && {
      failures: [...episode.failures, { at: now.toISOString(), shape, strategy }].slice(-mostKept),
    }),
    nextEligibleAt: latestTimestamp(
      incident.retryNotBefore,
      problem?.retryNotBefore,
      othersTurn,
      isOpen ? incident.nextProbeAt : retryAt,
    )!,
    state: cause === 'transient' ? waiting : cause === 'authorization' ? cause : 'reconcile',
    completedAt: null,
    ...(measurement &&
      cause === 'authorization' && {
        measurement: { ...measurement, authorizationBlocked: true },
      }),
  }
}

function workAfter(
  work: WorkRecord,
  { cause, problem, isRuntimePreparation, observedAt, revision }: FailureReport,
  { nextEligibleAt }: RecoveryEpisode,
): WorkRecord {
  // Drops the old deferral from the checkpoint, so it does not outlive the failure now recorded.
  const { dependencyDeferral: _, ...checkpoint } = work.checkpoint
  return {
    ...work,
    revision: work.revision + 1,
    state: cause === 'uncertain-effects' ? 'reconcile' : 'waiting',
    nextEligibleAt,
    expectedRevisions: { ...work.expectedRevisions, failure: revision },
    checkpoint: {
      ...checkpoint,
      ...(problem && { recoveryProblemCode: problem.code, recoveryProblem: problem }),
      ...(isRuntimePreparation !== undefined && {
        runtimePreparationFailure: isRuntimePreparation,
      }),
      ...(observedAt && { failureObservedAt: observedAt }),
    },
  }
}
