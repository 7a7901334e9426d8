/*
 * Answers the notices of a workspace, and takes in what the user dismisses and what settles their
 * targets. `shownIssues` joins the saved notices with those about damaged or lost data, then marks
 * the dismissed ones. A dismissal is checked against that same list, so it can name just what the
 * user could see. Settlements work on the raw notices instead, which are projected again
 * afterwards.
 */
import * as z from 'zod'
import { issueSettlementSchema } from '../../shared/node/routineStore/issueSettlement.ts'
import type { RoutineStoreOperations } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import { issueDismissalSchema, type SavedDismissal } from '../../shared/records/routineStorage.ts'
import { validateIssueDismissal } from '../../shared/routines/issueAttention.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { integrityIssues } from './integrityIssues.ts'
import { lastSeenAt } from './issueTargets.ts'
import { lostChangesIssue } from './lostChanges.ts'
import { rawIssues, reproject } from './savedIssues.ts'
import { persistSettlements } from './settlements.ts'

type Operations = Pick<RoutineStoreOperations, 'issues' | 'dismissIssue' | 'settleTargets'>

export function issueOperations(database: RoutineDatabase): Operations {
  return {
    issues: (workspaceId) => shownIssues(database, workspaceId),

    dismissIssue(workspaceId, request) {
      // A request that no longer fits the notice throws here, before anything is written.
      const dismissal = validateIssueDismissal(
        shownIssues(database, workspaceId),
        workspaceId,
        issueDismissalSchema.parse(request),
      )
      database.transaction(() => {
        const saved = database.config(`dismissals:${workspaceId}`) ?? []
        // A notice has one dismissal at most: a new one takes the place of the old.
        const others = saved.filter(({ issueId }) => issueId !== dismissal.issueId)
        database.put(`dismissals:${workspaceId}`, [...others, dismissal])
      })
    },

    settleTargets(given) {
      const settlements = z.array(issueSettlementSchema).parse(given)
      database.transaction(() => {
        const workspaceId = database.config('workspaceId')
        // A store that isn't bound to a workspace has no notices to settle, and the request ends
        // quietly.
        if (workspaceId === null) return
        // The settlements are saved before the notices are projected again, and both in one
        // transaction, so that no reader finds one without the other.
        persistSettlements(database, settlements, rawIssues(database, workspaceId))
        reproject(database, workspaceId)
      })
    },
  }
}

function shownIssues(database: RoutineDatabase, workspaceId: string) {
  // The store serves one workspace; for any other the answer is empty, not an error.
  if (database.config('workspaceId') !== workspaceId) return []
  const found = rawIssues(database, workspaceId)
  const damaged = [
    ...integrityIssues(database, workspaceId),
    ...lostChangesIssue(database, workspaceId),
  ]
  // What a damaged run once reported gives way to the notice about the damage, so that one run
  // isn't told of twice.
  const damagedRuns = new Set(damaged.map(({ occurrenceId }) => occurrenceId))
  const issues = found.filter(({ occurrenceId }) => !damagedRuns.has(occurrenceId))
  return applyDismissals(
    [...issues, ...damaged],
    database.config(`dismissals:${workspaceId}`) ?? [],
  )
}

/**
 * Marks what the user has dismissed: each target that is left, as it was seen then. What was seen again
 * since then is a new matter.
 */
function applyDismissals(issues: RoutineIssue[], dismissals: SavedDismissal[]) {
  return issues.map((issue): RoutineIssue => {
    const own = dismissals.filter(
      ({ workspaceId, issueId }) => workspaceId === issue.workspaceId && issueId === issue.id,
    )
    // Each target has its own time. Dismissed when last seen at 08:00, it stays dismissed at 08:00
    // but returns once it is seen at 09:00.
    const dismissedTargetIds = issue.targetIds.filter((id) =>
      own.some(
        (dismissal) =>
          dismissal.targetIds.includes(id) &&
          Date.parse(lastSeenAt(issue, id)) <= Date.parse(dismissal.lastSeenAt),
      ),
    )
    // With targets, all that are left must be dismissed. Without any there is nothing to compare
    // one by one, so the dismissal must name the same run and exactly the same time. The check for
    // length matters: zero dismissed of zero targets would otherwise count as dismissed.
    const dismissed = issue.targetIds.length
      ? dismissedTargetIds.length === issue.targetIds.length
      : own.some(
          (dismissal) =>
            !dismissal.targetIds.length &&
            dismissal.occurrenceId === issue.occurrenceId &&
            dismissal.lastSeenAt === issue.lastSeenAt,
        )
    return { ...issue, dismissed, dismissedTargetIds }
  })
}
