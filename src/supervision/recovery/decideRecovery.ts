import { ProductError } from '../../shared/errors/ProductError.ts'
import { hasEnded } from '../../shared/node/supervision/workRecord.ts'
import { storageDelay } from '../../shared/recoveryDelays.ts'
import { incidentOf, type RecoveryBooks } from './RecoveryBooks.ts'
import { recoveryDecision } from './recoveryDecision.ts'

/** What the work of an episode does next, as everything stands now. */
export async function decideRecovery(books: RecoveryBooks, episodeId: string, isImmediate = false) {
  const { episode } = await readSubject(books, episodeId)
  return recoveryDecision(episode, await incidentOf(books, episode), books.clock.now(), isImmediate)
}

/**
 * Takes the next try of an episode. Answers its strategy, or null when it has to wait or somebody
 * else was first.
 */
export async function claimRecovery(books: RecoveryBooks, episodeId: string, isImmediate = false) {
  const { store, clock } = books
  const { work, episode } = await readSubject(books, episodeId)
  const strategy = strategyOf(await decideRecovery(books, episodeId, isImmediate))
  if (!strategy) return null
  const { measurement } = episode
  const claims = Object.values(measurement?.strategyClaims ?? {}).reduce((sum, one) => sum + one, 0)
  const delay = storageDelay(episode.id, claims + 1)
  const now = clock.now()
  const isClaimed = await store.commitSupervision({
    // One that ends well and settles nothing would be repeated at once.
    work: {
      ...work,
      revision: work.revision + 1,
      nextEligibleAt: new Date(now.getTime() + delay).toISOString(),
    },
    episode: {
      ...episode,
      revision: episode.revision + 1,
      strategy,
      state: 'recovering',
      nextEligibleAt: now.toISOString(),
      measurement: measurement && {
        ...measurement,
        strategyClaims: {
          ...measurement.strategyClaims,
          [strategy]: (measurement.strategyClaims[strategy] ?? 0) + 1,
        },
      },
    },
    expectedRevisions: {
      [`work:${work.id}`]: work.revision,
      [`episode:${episode.id}`]: episode.revision,
    },
  })
  return isClaimed ? strategy : null
}

/** The way in which a work may be tried again now; nothing while it may not. */
export function strategyOf(decision: ReturnType<typeof recoveryDecision>) {
  switch (decision.action) {
    case 'wait':
    case 'probe':
    case 'request-user-action':
    case 'reconcile-effects':
      return undefined
    default:
      return decision.action
  }
}

async function readSubject({ store }: RecoveryBooks, episodeId: string) {
  const episode = await store.readSupervision('episode', episodeId)
  const work = episode && (await store.readSupervision('work', episode.workId))
  if (!work || work.generation !== episode.generation || hasEnded(work)) throw obsolete()
  return { episode, work }
}

function obsolete() {
  return new ProductError('cancelled', 'This recovery is obsolete.')
}
