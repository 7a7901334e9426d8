/*
 * Renders one step of a routine run as a list item: badge, title, outcome and duration, then the
 * lines summed up from its receipt. The receipt tells what happened at the time, the current
 * issues what has become of it since, and the badge puts the later news first. While the step is
 * being retried, its old result is folded away under a disclosure.
 */
import { useNavigate } from 'react-router'
import type { RoutineOccurrence } from '../../../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../../../shared/records/routineOverview.ts'
import type { StepReceipt } from '../../../../shared/records/routineProgress.ts'
import { isAutomaticallyRetryable } from '../../../../shared/routines/automaticRetries.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Disclosure } from '../../shell/elements/Disclosure.tsx'
import { countLabel } from '../../shell/helpers/countLabel.ts'
import { maintenanceCheckpointSummary } from '../../shell/routines/maintenanceCheckpointSummary.ts'
import { OutcomeBadge } from '../../shell/routines/OutcomeBadge.tsx'
import { formatRunDuration, outcomeLabel } from '../../shell/routines/routineLabels.ts'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import styles from './RunDetail.module.css'
import { issueOfStep, problemReceipts, receiptRecoveryState } from './recoveryState.ts'

interface Props {
  run: RoutineOccurrence
  receipt: StepReceipt
  issues: RoutineIssue[] | undefined
}

/** What one step did. */
export function StepLine({ run, receipt, issues }: Props) {
  const navigate = useNavigate()
  const { stepId, title, outcome, startedAt, completedAt } = receipt
  const issue = issueOfStep(run, receipt, issues ?? [])
  const isRetried = issue && (issue.recovering || isAutomaticallyRetryable(issue))
  const hasProblem = problemReceipts(run).some((problem) => problem.stepId === stepId)
  // Steps without a problem must not be asked about: with issues loaded but none for the step,
  // receiptRecoveryState would call a plain success 'recovered'.
  const recovery = hasProblem ? receiptRecoveryState(run, stepId, issues) : 'current'
  // A pending retry wins over the recovery state, and that over the receipt's own outcome. A
  // failed step with no issue left shows 'recovered'.
  const shown = isRetried ? 'queued' : recovery === 'current' ? outcome : recovery

  const { lines, remainingCandidates } = maintenanceCheckpointSummary(receipt)
  // The first line is marked as the original result once the step's recovery has moved on or its
  // issue has another summary.
  const isOutdated = recovery !== 'current' || (issue && issue.summary !== receipt.summary)
  const summary = (
    <div className={styles.lines}>
      {lines.map((line, index) => (
        <p key={line}>{isOutdated && index === 0 ? `Original result: ${line}` : line}</p>
      ))}
    </div>
  )
  return (
    <li className={styles.step}>
      <OutcomeBadge outcome={shown} />
      <strong>{title}</strong>
      <small>
        {shown !== 'completed' && `${outcomeLabel(shown)} · `}
        {formatRunDuration(startedAt, completedAt)}
      </small>
      {isRetried ? <Disclosure title="Previous attempt">{summary}</Disclosure> : summary}
      {remainingCandidates > 0 && (
        <Button
          kind="quiet"
          small
          className={styles.action}
          onClick={() => navigate(`${AppRoutes.memoryHealth}?lane=candidate&delta=all`)}
        >
          View {countLabel(remainingCandidates, 'candidate')}
        </Button>
      )}
    </li>
  )
}
