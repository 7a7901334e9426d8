/*
 * Builds notices for overdue results whose run is still queued, so that no failure exists to tell
 * of them. They are made from the incidents on each call, and an incident gives at most one, since
 * the notice takes over its id. The wording is shared with notices of failed runs.
 */
import { isQueuedDemandCurrent } from '../../shared/node/supervision/queuedDemand.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import { routineProblemForFailure } from '../../shared/routines/routineProblem.ts'
import type { RecoveryContext } from '../coordinator/RecoveryContext.ts'
import { effectiveEscalation } from '../recovery/escalations.ts'

/** What the user reads of a routine whose result is overdue. */
export function delaySummary(routineId: RoutineId) {
  // Any routine other than the two named here gets the email text.
  if (routineId === 'daily-briefing') return 'Meeting briefing is delayed'
  return routineId === 'calendar-refresh'
    ? 'Calendar updates are delayed'
    : 'Email updates are delayed'
}

/** A notice for each need whose run is still waiting. */
export async function findDelayIssues(context: RecoveryContext, workspaceId: string) {
  const { store, clock } = context
  const issues: RoutineIssue[] = []
  for (const incident of await store.queuedIncidents(workspaceId)) {
    // Past this point the incident is escalated, which is why the notice below can state its
    // status and impact as fixed values.
    if (effectiveEscalation(incident, context, clock.now()) === 'none') continue
    for (const entry of incident.materialDemand?.queued ?? []) {
      const run = await store.occurrence(entry.occurrenceId)
      // An entry that no longer fits its run is passed over, and the next one of the same incident
      // may still give the notice.
      if (!isQueuedDemandCurrent(run, entry, workspaceId)) continue
      const { occurrenceId, routineId, targetIds } = entry
      const summary = delaySummary(routineId)
      const { id, openedAt, acknowledgedEscalation } = incident
      issues.push({
        id,
        workspaceId,
        occurrenceId,
        routineId,
        targetIds,
        summary,
        stepId: 'queued-demand',
        code: 'service-delayed',
        retryable: false,
        firstSeenAt: openedAt,
        lastSeenAt: openedAt,
        occurrenceCount: 1,
        recovering: true,
        automaticRetryAt: null,
        problem: {
          ...routineProblemForFailure(routineId, 'service-delayed'),
          summary,
          supervision: {
            incidentIds: [id],
            status: 'escalated',
            userActionRequired: true,
            acknowledged: acknowledgedEscalation !== null,
            materialImpact: 'material-service-loss',
          },
        },
      })
      // A second notice from this incident would carry the same id.
      break
    }
  }
  return issues
}
