/*
 * Matches needs whose deadline has passed with the pending works that are to recover them, and
 * groups these by incident. A work counts only while it can go on and its episode is neither
 * resolved nor cancelled.
 */
import type { DemandImpact, FailedDemand } from '../../routines/DemandImpact.ts'
import type { RecoveryEpisode } from '../../shared/node/supervision/recoveryEpisode.ts'
import { canGoOn, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RecoveryContext } from '../coordinator/RecoveryContext.ts'
import { incidentId } from '../recovery/dependencyKeys.ts'
import { episodeOf } from '../recovery/RecoveryBooks.ts'

export interface OverdueRecovery {
  work: WorkRecord
  episode: RecoveryEpisode
  demand: FailedDemand
  /** The run that has failed. */
  occurrenceId: string
}

/** The recoveries whose results are overdue, by the incident that holds them up. */
export async function findOverdueRecoveries(
  context: RecoveryContext,
  workspaceId: string,
  impacts: DemandImpact[],
) {
  const now = context.clock.now().getTime()
  // Queued needs have no issueId and drop out here. A deadline that is exactly now counts as
  // passed. The sort lets the search below settle on the earliest deadline when several needs fit
  // one work.
  const failed = impacts
    .filter((impact) => 'issueId' in impact)
    .filter(({ deadlineAt }) => Date.parse(deadlineAt) <= now)
    .sort((one, other) => Date.parse(one.deadlineAt) - Date.parse(other.deadlineAt))
  const found = new Map<string, OverdueRecovery[]>()
  const works = failed.length ? await context.store.pendingWork(workspaceId) : []
  for (const work of works.filter(canGoOn)) {
    const { recoveryTarget, issueId, sourceOccurrenceId } = work.checkpoint
    // A null target stands for the whole step and fits only a need that names no targets.
    const demand = failed.find(
      (impact) =>
        impact.issueId === issueId &&
        (recoveryTarget === null
          ? impact.targetIds.length === 0
          : impact.targetIds.includes(String(recoveryTarget))),
    )
    const episode = demand && (await episodeOf(context, work))
    if (!episode || episode.state === 'resolved' || episode.state === 'cancelled') continue
    const id = incidentId(workspaceId, episode.dependencyKey)
    const recovery = { work, episode, demand, occurrenceId: String(sourceOccurrenceId) }
    found.set(id, [...(found.get(id) ?? []), recovery])
  }
  return found
}
