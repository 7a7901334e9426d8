import type { RoutineIssue } from '../../../../shared/records/routineOverview.ts'
import { issueNeedsUser } from '../../../../shared/routines/issueAttention.ts'
import { PageLink } from '../elements/PageLink.tsx'
import { AppRoutes } from '../state/AppRoutes.ts'

interface Props {
  /** What has happened. */
  label: string
  /** Where Work shows it: see `reviewPath`. */
  target?: string
}

const attentionPath = `${AppRoutes.work}?tab=attention`

/** One line on something that Work has more to say about. */
export function ReviewInWorkLink({ label, target = attentionPath }: Props) {
  return (
    <span role="status">
      {label} <PageLink to={target}>Review in Work</PageLink>
    </span>
  )
}

/**
 * Where Work tells of a routine's notices, the latest first. What the user need do nothing about isn't
 * listed among what needs them, but its run says what has happened.
 */
export function reviewPath(issues: RoutineIssue[]) {
  const [latest] = issues
  if (!latest || issues.some(issueNeedsUser)) return attentionPath
  return `${AppRoutes.work}?tab=history&occurrence=${encodeURIComponent(latest.occurrenceId)}`
}
