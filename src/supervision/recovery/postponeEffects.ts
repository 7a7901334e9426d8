/*
 * Records that a work's effects could not be settled, by putting both the work and its episode
 * into `reconcile` with one shared time for the next try. Everything is read inside the
 * untilCommitted callback, so each run of it decides from current records and commits against the
 * revisions it has just read. The effect key tells a repeated failure from a new one, which
 * decides both whether to write at all and how long to wait.
 */
import { isStillWaiting, probeInterval, storageDelay } from '../../shared/recoveryDelays.ts'
import { untilCommitted } from '../untilCommitted.ts'
import { newEpisode } from './newEpisode.ts'
import { episodeOf, type RecoveryBooks } from './RecoveryBooks.ts'
import { type EffectSettlement, isOwned } from './settleEffects.ts'

interface FailedSettlement
  extends Pick<
    EffectSettlement,
    'workId' | 'generation' | 'key' | 'evidenceRevision' | 'effectEpoch'
  > {
  /** `unavailable`: something could not be read or written now, which says nothing of the changes. */
  kind: 'uncertain' | 'unavailable'
}

const mostFailures = 32

/**
 * Notes that the changes of a work could not be settled, and when to try that again. Answers false
 * as `settleEffects` does.
 */
export async function postponeEffects(books: RecoveryBooks, failure: FailedSettlement) {
  const { key, kind, evidenceRevision } = failure
  const { store, clock } = books
  const outcome = await untilCommitted(async () => {
    const now = clock.now()
    const work = await store.readSupervision('work', failure.workId)
    if (!work || !isOwned(work, failure)) return 'refused'
    const { checkpoint, expectedRevisions } = work
    const isRepeated = expectedRevisions.failedEffectKey === key
    // A repeat within the wait counts as recorded without a write. Otherwise each repeated report
    // would raise the counters and push the next try further away.
    if (isRepeated && isStillWaiting(work.nextEligibleAt, now)) return 'recorded'

    // The count belongs to one effect key, so a failure under another key starts again from zero.
    const earlier = isRepeated ? Number(checkpoint.effectFailures ?? 0) : 0
    const stored = await episodeOf(books, work)
    const episode = stored ?? newEpisode(work, now)
    // The larger of the two counts is taken because both grow with the same failure. With 1
    // attempt, 2 local attempts and 1 earlier failure this is 1 + 2 + 1 = 4.
    const tries = episode.attempts + Math.max(earlier, episode.localAttempts) + 1
    // An uncertain outcome waits by the failures of this key alone, an unavailable store by all
    // tries of the episode.
    const delay = kind === 'uncertain' ? probeInterval(earlier) : storageDelay(episode.id, tries)
    const nextEligibleAt = new Date(now.getTime() + delay).toISOString()
    const strategy = 'reconcile-effects'
    const isSaved = await store.commitSupervision({
      work: {
        ...work,
        revision: work.revision + 1,
        state: 'reconcile',
        nextEligibleAt,
        expectedRevisions: {
          ...expectedRevisions,
          failedEffectKey: key,
          failedEffectEvidence: evidenceRevision,
        },
        checkpoint: {
          ...checkpoint,
          effectFailures: earlier + 1,
          effectFailureKind: kind,
        },
      },
      episode: {
        ...episode,
        revision: stored ? stored.revision + 1 : 0,
        localAttempts: episode.localAttempts + 1,
        evidenceRevision,
        implementationRevision: 'routine-effects-1',
        state: 'reconcile',
        strategy,
        nextEligibleAt,
        failures: [...episode.failures, { at: now.toISOString(), shape: key, strategy }].slice(
          -mostFailures,
        ),
      },
      expectedRevisions: {
        [`work:${work.id}`]: work.revision,
        [`episode:${episode.id}`]: stored?.revision ?? null,
      },
    })
    // Gives false when the commit was turned down, so that it is not taken for a recorded failure.
    return isSaved && 'recorded'
  })
  return outcome === 'recorded'
}
