/*
 * Decides whether a running work may try once more without giving up its turn, and books that try
 * before it is made. The limits come from the episode's attempts since the last successful probe,
 * from the retries of the same AI plan, and from the state of the incident. currentRetryWindow is
 * shared with recordFailure, so both count from the same base.
 */
import { type AiPlan, revisionHash } from '../../runtime/stages/RetryAllowance.ts'
import type { DependencyIncident } from '../../shared/node/supervision/dependencyIncident.ts'
import type { RecoveryEpisode } from '../../shared/node/supervision/recoveryEpisode.ts'
import { canGoOn, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { untilCommitted } from '../untilCommitted.ts'
import { newEpisode } from './newEpisode.ts'
import { episodeOf, incidentOf, type RecoveryBooks } from './RecoveryBooks.ts'

const mostRetries = 3
const mostPlanRetries = 2

/**
 * Books one more try of a work within its turn, which may be changing the work meanwhile. Answers
 * false when the work must wait instead, or has gone on to another generation.
 */
export async function reserveRetry(
  books: RecoveryBooks,
  { id, generation }: Pick<WorkRecord, 'id' | 'generation'>,
  plan?: AiPlan,
) {
  const { store, clock } = books
  const planKey = plan && revisionHash(plan)
  const outcome = await untilCommitted(async () => {
    const now = clock.now()
    const work = await store.readSupervision('work', id)
    // A missing work fails the comparison too, as its generation is undefined.
    if (work?.generation !== generation || !canGoOn(work)) return 'refused'
    const stored = await episodeOf(books, work)
    // `reconcile` and `authorization` need something other than another try, so they refuse it.
    if (stored && stored.state !== 'recovering' && stored.state !== 'cooldown') return 'refused'

    const episode = stored ?? newEpisode(work, now)
    const incident = await incidentOf(books, episode)
    // Without a plan, or with one not yet booked, this is 0, and only the general limit applies.
    const planRetries = (planKey && episode.aiPlanReservations[planKey]) || 0
    const retryWindow = currentRetryWindow(episode, incident)
    // 1 attempt and 2 local attempts on a base of 0 make 3, which is refused; 2 in all still leave
    // room for one.
    const tries = episode.attempts + episode.localAttempts - retryWindow.baseAttempts
    if (tries >= mostRetries || planRetries >= mostPlanRetries || isHeldUp(incident, now)) {
      return 'refused'
    }
    // Only the episode is written, yet the revisions of work and incident are checked as well. A
    // generation change or an incident that opens after the reads thus turns the booking down.
    const isSaved = await store.commitSupervision({
      episode: {
        ...episode,
        revision: stored ? stored.revision + 1 : 0,
        localAttempts: episode.localAttempts + 1,
        retryWindow,
        ...(planKey && {
          aiPlans: planRetries + 1,
          aiPlanReservations: { ...episode.aiPlanReservations, [planKey]: planRetries + 1 },
        }),
      },
      expectedRevisions: {
        [`work:${id}`]: work.revision,
        [`episode:${episode.id}`]: stored?.revision ?? null,
        ...(incident && { [`incident:${incident.id}`]: incident.revision }),
      },
    })
    return isSaved && 'reserved'
  })
  return outcome === 'reserved'
}

/** Since when attempts count: each successful probe of what a work depends on starts them anew. */
export function currentRetryWindow(
  {
    dependencyKey,
    attempts,
    localAttempts,
    retryWindow,
  }: Pick<RecoveryEpisode, 'dependencyKey' | 'attempts' | 'localAttempts' | 'retryWindow'>,
  incident: DependencyIncident | null,
): NonNullable<RecoveryEpisode['retryWindow']> {
  // A window kept for another dependency says nothing about this one and is dropped.
  const own = retryWindow?.dependencyKey === dependencyKey ? retryWindow : null
  // The probe count is stored with the window, so one probe resets it once. With a stored count of
  // 2, an incident recovering at 3 and 4 + 1 attempts, the new base is 5 and the tries fall to 0.
  const isProbed =
    incident?.dependencyKey === dependencyKey &&
    incident.state === 'recovering' &&
    incident.probeCount > (own?.probeCount ?? 0)
  if (isProbed) {
    return {
      dependencyKey,
      probeCount: incident.probeCount,
      baseAttempts: attempts + localAttempts,
    }
  }
  return own ?? { dependencyKey, probeCount: 0, baseAttempts: 0 }
}

/**
 * A broken dependency blocks the try even when its probe is due, because the probe has to come
 * first.
 */
function isHeldUp(incident: DependencyIncident | null, now: Date) {
  if (!incident) return false
  const { state, retryNotBefore } = incident
  const isAsked = retryNotBefore !== null && Date.parse(retryNotBefore) > now.getTime()
  return state === 'open' || state === 'probing' || isAsked
}
