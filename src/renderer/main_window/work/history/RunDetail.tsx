/*
 * Shows one run: its head, the problems that still need action, a line for each step, and the
 * model settings used. Each problem receipt is paired with its recovery state. Those marked
 * current get a notice with a way to recover, while the settled ones are summed up in a single
 * status notice. A run of task capture alone goes to a component of its own.
 */
import { useNavigate } from 'react-router'
import type { RoutineOccurrence } from '../../../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../../../shared/records/routineOverview.ts'
import { isAutomaticallyRetryable } from '../../../../shared/routines/automaticRetries.ts'
import { routineOfStep } from '../../../../shared/routines/stepReceipts.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { RoutineProblemNotice } from '../../shell/routines/RoutineProblemNotice.tsx'
import type { RoutineActions } from '../useRoutineActions.ts'
import { RecoveryStatusNotice } from './RecoveryStatusNotice.tsx'
import styles from './RunDetail.module.css'
import { RunHead } from './RunHead.tsx'
import { foremost, issueOfStep, problemReceipts, receiptRecoveryState } from './recoveryState.ts'
import { StepLine } from './StepLine.tsx'
import { TaskCaptureRunDetails } from './TaskCaptureRunDetails.tsx'
import { useOpenBriefing } from './useOpenBriefing.ts'

interface Props {
  run: RoutineOccurrence
  issues: RoutineIssue[] | undefined
  actions: RoutineActions
}

/** What one run did, step by step, and what is still to be done about it. */
export function RunDetail(props: Props) {
  // Joining compares the whole list at once: ['task-capture'] matches, but with a second routine
  // the text contains a comma and the general view is used. The key gives each task capture run
  // fresh component state.
  const { routineIds, occurrenceId } = props.run
  return routineIds.join() === 'task-capture' ? (
    <TaskCaptureRunDetails key={occurrenceId} {...props} />
  ) : (
    <RoutineRunDetail {...props} />
  )
}

function RoutineRunDetail({ run, issues, actions }: Props) {
  const navigate = useNavigate()
  const openBriefing = useOpenBriefing()
  const { routineIds, state, message, effectiveProfile } = run
  // Issues may still be undefined here; they are passed on as such, so that receiptRecoveryState
  // can tell unknown from none.
  const problems = problemReceipts(run).map((receipt) => ({
    receipt,
    recovery: receiptRecoveryState(run, receipt.stepId, issues),
  }))
  // flatMap filters and narrows the type in one go: 'current' becomes an empty array and any other
  // state is kept. With recoveries of current, expired and retired, settled is expired and
  // retired, and foremost picks the one to show.
  const settled = problems.flatMap(({ recovery }) => (recovery === 'current' ? [] : recovery))
  // A partial run counts too, as its briefing step may have succeeded while another failed.
  const hasBriefing =
    routineIds.includes('daily-briefing') && (state === 'completed' || state === 'partial')
  // The run's own message appears only when there are no problem receipts, as these bring their
  // own texts.
  return (
    <article className={styles.run}>
      <RunHead run={run} issues={issues} />
      {!problems.length && message && <p>{message}</p>}
      {hasBriefing && (
        <Button className={styles.action} onClick={() => openBriefing(run)}>
          Open briefing
        </Button>
      )}
      {settled.length > 0 && <RecoveryStatusNotice state={foremost(settled)} />}
      {problems
        .filter(({ recovery }) => recovery === 'current')
        .map(({ receipt }) => {
          // Decides what recovering means: a retryable step is retried within this run, while for
          // another the routine that the step belongs to is started anew.
          const { stepId, retryable } = receipt
          // The live issue is preferred for the problem text and is the only source of the retry
          // details. Without one, the receipt's own problem is shown, which must then be present.
          const issue = issueOfStep(run, receipt, issues ?? [])
          return (
            <div key={stepId} className={styles.problem}>
              <RoutineProblemNotice
                problem={issue?.problem ?? receipt.problem!}
                retryable={retryable}
                busy={actions.starting !== null}
                recovering={issue?.recovering}
                recoveryRunning={issue?.recoveryRunning}
                recoveryPending={issue && isAutomaticallyRetryable(issue)}
                automaticRetryAt={issue?.automaticRetryAt}
                automaticAttempts={issue?.automaticRetryAttempts}
                onRecover={() =>
                  retryable
                    ? actions.retry(run, stepId)
                    : actions.runNow(routineOfStep(run, stepId))
                }
                onNavigate={navigate}
              />
            </div>
          )
        })}
      <ul>
        {run.stepReceipts.map((receipt) => (
          <StepLine key={receipt.stepId} run={run} receipt={receipt} issues={issues} />
        ))}
      </ul>
      {effectiveProfile && (
        <p className={styles.quiet}>
          Model: {effectiveProfile.modelId ?? 'Automatic'} · Reasoning:{' '}
          {effectiveProfile.reasoningOptionId ?? 'Automatic'}
        </p>
      )}
    </article>
  )
}
