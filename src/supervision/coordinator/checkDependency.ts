import { canGoOn } from '../../shared/node/supervision/workRecord.ts'
import type { DependencyWait } from '../../shared/records/routineProgress.ts'
import { isSettled } from '../recovery/RecoveryBooks.ts'
import { recoveryDecision } from '../recovery/recoveryDecision.ts'
import { checkWork } from './checkWork.ts'
import type { RecoveryContext } from './RecoveryContext.ts'

/**
 * Checks for a waiting run whether its dependency works again, when that is due. The work that holds
 * the incident does it, even if its own routine is paused: otherwise all others would wait for that.
 */
export async function checkDependency(
  context: RecoveryContext,
  workspaceId: string,
  wait: DependencyWait,
) {
  const { store, clock } = context
  const incident = await store.readSupervision('incident', wait.incidentId)
  if (!incident || isSettled(incident)) return false
  const { dependencyKey } = incident
  for (const episode of await store.activeDependencyEpisodes(workspaceId, dependencyKey)) {
    if (recoveryDecision(episode, incident, clock.now()).action !== 'probe') continue
    const work = await store.readSupervision('work', episode.workId)
    if (work?.generation !== episode.generation || !canGoOn(work)) continue
    await checkWork(context, work, episode)
    return true
  }
  return false
}
