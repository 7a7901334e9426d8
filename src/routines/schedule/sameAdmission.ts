import { isDeepStrictEqual } from 'node:util'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineRequest } from '../../shared/records/routineOverview.ts'
import type { MaintenanceRefresh } from '../../shared/records/routineProgress.ts'
import { sameTargets } from './sameTargets.ts'

/** Whether a stored run was admitted for the same request of the setup. */
export function sameSetupScope(
  stored: RoutineOccurrence,
  workspaceId: string,
  request: RoutineRequest,
) {
  return (
    stored.workspaceId === workspaceId &&
    stored.origin === 'setup' &&
    isDeepStrictEqual(stored.routineIds, [request.routineId]) &&
    isDeepStrictEqual(stored.setup, request.setup) &&
    isDeepStrictEqual(stored.historyRange, request.historyRange) &&
    sameTargets(stored.targetIds, request.targetIds) &&
    (stored.rebuild ?? false) === request.rebuild
  )
}

/** Names the run of a setup job: the setup may ask for it again, and must get the same one. */
export function setupJobIdentity(
  workspaceId: string,
  { routineId, setup }: Pick<RoutineRequest, 'routineId' | 'setup'>,
) {
  return JSON.stringify([workspaceId, routineId, setup?.journeyId, setup?.jobId])
}

/** Whether a stored run checks the same recommendations again as a candidate would. */
export function sameMaintenanceRefresh(stored: RoutineOccurrence, candidate: RoutineOccurrence) {
  const [done, asked] = [stored.maintenanceRefresh, candidate.maintenanceRefresh]
  return (
    done !== undefined &&
    asked !== undefined &&
    stored.workspaceId === candidate.workspaceId &&
    !(stored.retry || stored.setup || stored.historyRange) &&
    isDeepStrictEqual(stored.routineIds, candidate.routineIds) &&
    sameTargets(stored.targetIds, candidate.targetIds) &&
    (stored.rebuild ?? false) === (candidate.rebuild ?? false) &&
    done.automatic === asked.automatic &&
    isDeepStrictEqual(decisionsOf(done), decisionsOf(asked))
  )
}

function decisionsOf({ decisions }: MaintenanceRefresh) {
  return decisions
    .map(({ decisionId, revision, targetIds }) =>
      JSON.stringify([decisionId, revision, [...targetIds].sort()]),
    )
    .sort()
}
