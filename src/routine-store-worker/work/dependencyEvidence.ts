/*
 * Takes the id of the newest failure from the live table and from the committed copies, then reads
 * those records through the supervision store and decides between them in memory. An id whose
 * record can't be read stops the call with an error, while null means that no matching episode
 * with a failure was found.
 */
import { compareTexts } from '../../shared/compareTexts.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RecoveryEpisode } from '../../shared/node/supervision/recoveryEpisode.ts'
import { jsonField, lastFailureAt } from '../database/columns.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'

/**
 * The episode that tells of the latest failure of a dependency. Unlike a list, it never passes over a
 * damaged record: an older failure in its place could open access too early.
 */
export function dependencyEvidence(
  database: RoutineDatabase,
  workspaceId: string,
  dependencyKey: string,
): RecoveryEpisode | null {
  // Each table gives at most one id. The set holds two only when the tables disagree about which
  // is the latest.
  const ids = new Set(
    ['supervision', 'supervision_committed'].flatMap(
      (table) =>
        database.sql
          .prepare(
            `SELECT id FROM ${table} WHERE kind = 'episode' AND ${jsonField('workspaceId')} = ?
                AND ${jsonField('dependencyKey')} = ? AND ${lastFailureAt} IS NOT NULL
              ORDER BY ${lastFailureAt} DESC, id DESC LIMIT 1`,
          )
          .pluck()
          .all(workspaceId, dependencyKey) as string[],
    ),
  )
  const episodes = database.supervision.readMany('episode', [...ids])
  // The count is compared before the filter, so that a record left out by reading is told apart
  // from one that doesn't match.
  if (episodes.length < ids.size) {
    throw new ProductError('uncertain-outcome', 'Saved dependency evidence could not be verified.')
  }
  const [latest] = episodes
    .filter(
      (episode) =>
        episode.workspaceId === workspaceId &&
        episode.dependencyKey === dependencyKey &&
        episode.failures.length > 0,
    )
    .sort((a, b) => compareTexts(latestFailure(b), latestFailure(a)) || compareTexts(b.id, a.id))
  return latest ?? null
}

/**
 * The last failure counts as the latest, so the list must be in order of time.
 */
function latestFailure({ failures }: RecoveryEpisode) {
  return failures.at(-1)?.at ?? ''
}
