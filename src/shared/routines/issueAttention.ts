import { compareTexts } from '../compareTexts.ts'
import { ProductError } from '../errors/ProductError.ts'
import type { RoutineIssue } from '../records/routineOverview.ts'
import type { RoutineProblem } from '../records/routineProgress.ts'
import type { IssueDismissal, SavedDismissal } from '../records/routineStorage.ts'
import { isBeyondRecovery } from './automaticRetries.ts'

type MaybeProblem = RoutineProblem | null | undefined

/** Whether recovery has given a problem up to the user, who has not seen that yet. */
function isEscalatedForUser(problem: MaybeProblem) {
  const supervision = problem?.supervision
  return (
    supervision?.status === 'escalated' &&
    supervision.incidentIds.length > 0 &&
    supervision.materialImpact !== 'none' &&
    supervision.userActionRequired &&
    !supervision.acknowledged
  )
}

/** An issue reduced to what the user must do about it; null when the user need do nothing. */
export function userActionIssue(issue: RoutineIssue): RoutineIssue | null {
  const { problem, targetIds, targetRecovery } = issue
  if (issue.dismissed || isBeyondRecovery(issue)) return null
  if (!problem?.supervision) {
    return problem?.code === 'integrity' && !issue.recovering ? issue : null
  }
  if (!isEscalatedForUser(problem)) return null

  const problemOf = (targetId: string) => targetRecovery?.[targetId]?.problem
  const escalated = targetIds.filter((targetId) => isEscalatedForUser(problemOf(targetId)))
  const [first] = escalated
  if (first !== undefined) {
    return { ...issue, targetIds: escalated, problem: problemOf(first), recovering: false }
  }
  const isSupervisedByTarget = targetIds.some((targetId) => problemOf(targetId)?.supervision)
  return isSupervisedByTarget ? null : { ...issue, recovering: false }
}

export function issueNeedsUser(issue: RoutineIssue) {
  return userActionIssue(issue) !== null
}

/** The issues that need the user; those of the same incidents are one matter to look at. */
export function groupIssuesByIncident(issues: RoutineIssue[]) {
  const groups = new Map<string, RoutineIssue[]>()
  for (const issue of issues) {
    const shown = userActionIssue(issue)
    if (!shown) continue
    const incidentIds = [...new Set(shown.problem?.supervision?.incidentIds)].sort(compareTexts)
    const matter = incidentIds.length ? incidentIds : issue.id
    const key = JSON.stringify([issue.workspaceId, matter])
    groups.set(key, [...(groups.get(key) ?? []), issue])
  }
  return [...groups].map(([key, issues]) => ({ key, issues }))
}

/** What to keep of a dismissal; refused when the user saw an older state of the notice. */
export function validateIssueDismissal(
  issues: RoutineIssue[],
  workspaceId: string,
  dismissal: IssueDismissal,
): SavedDismissal {
  const issue = issues.find(
    (issue) =>
      issue.workspaceId === workspaceId &&
      issue.id === dismissal.issueId &&
      issue.occurrenceId === dismissal.occurrenceId &&
      issue.lastSeenAt === dismissal.lastSeenAt,
  )
  const shown = issue && userActionIssue(issue)
  if (!issue || !(shown || issue.dismissed)) {
    throw new ProductError('conflict', 'This notice has changed. Refresh and try again.')
  }
  const { targetIds } = shown ?? issue
  return { ...dismissal, workspaceId, targetIds: targetIds.toSorted(compareTexts) }
}
