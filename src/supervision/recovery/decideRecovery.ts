import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RecoveryEpisode } from '../../shared/node/supervision/recoveryEpisode.ts'
import { hasEnded } from '../../shared/node/supervision/workRecord.ts'
import { incidentOf, type RecoveryBooks } from './RecoveryBooks.ts'
import { recoveryDecision } from './recoveryDecision.ts'

/** What the work of an episode does next, as everything stands now. */
export async function decideRecovery(books: RecoveryBooks, episodeId: string, isImmediate = false) {
  const { store, clock } = books
  const episode = await requireEpisode(books, episodeId)
  const work = await store.readSupervision('work', episode.workId)
  if (!work || work.generation !== episode.generation || hasEnded(work)) throw obsolete()
  return recoveryDecision(episode, await incidentOf(books, episode), clock.now(), isImmediate)
}

/**
 * Takes the next try of an episode. Answers its strategy, or null when it has to wait or somebody
 * else was first.
 */
export async function claimRecovery(books: RecoveryBooks, episodeId: string, isImmediate = false) {
  const episode = await requireEpisode(books, episodeId)
  const decision = await decideRecovery(books, episodeId, isImmediate)
  const strategy = strategyOf(decision)
  if (!strategy) return null
  const { measurement } = episode
  const isClaimed = await books.store.commitSupervision({
    episode: {
      ...episode,
      revision: episode.revision + 1,
      strategy,
      state: 'recovering',
      measurement: measurement && {
        ...measurement,
        strategyClaims: {
          ...measurement.strategyClaims,
          [strategy]: (measurement.strategyClaims[strategy] ?? 0) + 1,
        },
      },
    },
    expectedRevisions: { [`episode:${episode.id}`]: episode.revision },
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

async function requireEpisode({ store }: RecoveryBooks, id: string): Promise<RecoveryEpisode> {
  const episode = await store.readSupervision('episode', id)
  if (episode) return episode
  throw obsolete()
}

function obsolete() {
  return new ProductError('cancelled', 'This recovery is obsolete.')
}
