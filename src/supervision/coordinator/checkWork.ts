import type { RecoveryEpisode } from '../../shared/node/supervision/recoveryEpisode.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { checkAccess } from '../recovery/checkAccess.ts'
import { incidentId } from '../recovery/dependencyKeys.ts'
import { probeDependency } from '../recovery/probeDependency.ts'
import { incidentOf } from '../recovery/RecoveryBooks.ts'
import type { RecoveryContext } from './RecoveryContext.ts'

/** Finds out whether what a work waits for can be used again, when somebody has to ask by now. */
export async function checkWork(
  context: RecoveryContext,
  work: WorkRecord,
  episode: RecoveryEpisode,
  isForced = false,
) {
  const { id, state, workspaceId, dependencyKey } = episode
  // Whoever has found that access is missing may have ended since, and nobody else would look for it.
  const incident = await incidentOf(context, episode)
  if (state === 'authorization' || incident?.escalation === 'authorization') {
    return recheckAccess(context, work, id)
  }
  const probe = (signal: AbortSignal) => context.probe(work, signal)
  return probeDependency(context, incidentId(workspaceId, dependencyKey), probe, isForced)
}

/** Whether a work has its access back: the user lets it go on, and the provider answers. */
export async function recheckAccess(context: RecoveryContext, work: WorkRecord, episodeId: string) {
  const before = await context.access.inspect(work)
  const check = async (signal: AbortSignal) => {
    if (!before.isAllowed || !(await context.probe(work, signal))) return false
    // The user may have changed something while the provider was asked.
    const after = await context.access.inspect(work)
    return after.isAllowed && after.revision === before.revision
  }
  return checkAccess(context, episodeId, check, before.revision)
}
