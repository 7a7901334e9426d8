/*
 * Shows one run of the task capture routine: its state, what can be done next, the figures it left
 * and, after a problem, the technical reason. The figures come from a capture receipt, taken from
 * the run's own steps or else looked up by time. Until that lookup has ended, problem, actions and
 * technical details are held back, as the error code comes from the receipt. Problems are read
 * from the step receipts and matched with the current issues, which decides between a recovery
 * status and an offer to recover.
 */
import { useNavigate } from 'react-router'
import type { RoutineOccurrence } from '../../../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../../../shared/records/routineOverview.ts'
import type { CaptureReceipt } from '../../../../shared/records/taskCapture.ts'
import { isAutomaticallyRetryable } from '../../../../shared/routines/automaticRetries.ts'
import { isActiveOccurrence } from '../../../../shared/routines/occurrenceAdmission.ts'
import { routineProblemForFailure } from '../../../../shared/routines/routineProblem.ts'
import { normalizeDecisionOnlyPartial } from '../../../../shared/routines/stepReceipts.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Disclosure } from '../../shell/elements/Disclosure.tsx'
import { RoutineProblemNotice } from '../../shell/routines/RoutineProblemNotice.tsx'
import { formatRunDuration } from '../../shell/routines/routineLabels.ts'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import { TaskReviewPrompt } from '../../today/tasks/TaskReviewPrompt.tsx'
import type { RoutineActions } from '../useRoutineActions.ts'
import { RecoveryStatusNotice } from './RecoveryStatusNotice.tsx'
import styles from './RunDetail.module.css'
import { RunHead } from './RunHead.tsx'
import { issueOfStep, occurrenceRecoveryState, problemReceipts } from './recoveryState.ts'

interface Props {
  run: RoutineOccurrence
  issues: RoutineIssue[] | undefined
  actions: RoutineActions
}

/** What a search for new tasks has found. */
export function TaskCaptureRunDetails({ run, issues, actions }: Props) {
  const navigate = useNavigate()
  const formatTime = useTimeFormat()
  const isActive = isActiveOccurrence(run)
  const { receipt, isLoading } = useCaptureReceipt(run, isActive)
  const problems = problemReceipts(run)
  // The state counts by itself, so a failed or blocked run is a problem even if no step receipt
  // shows one.
  const hasProblem = problems.length > 0 || run.state === 'failed' || run.state === 'blocked'
  const isStarting = actions.starting !== null
  const retried = problems.find(({ retryable }) => retryable)
  // Asks for a retry at the first step that allows it, and otherwise starts a new task capture.
  // With problems at step a (not retryable) and step b (retryable), it retries b.
  const runAgain = () =>
    retried ? actions.retry(run, retried.stepId) : actions.runNow('task-capture')
  const { startedAt, completedAt } = run
  return (
    <article className={styles.run}>
      <RunHead run={run} issues={issues} />
      {isActive ? (
        <p role="status">
          {run.state === 'running' ? 'Checking for tasks…' : 'Task Capture is queued.'}
        </p>
      ) : isLoading ? (
        <p role="status">Loading run details…</p>
      ) : hasProblem ? (
        <CaptureProblem
          run={run}
          issues={issues}
          errorCode={receipt?.errorCode}
          isBusy={isStarting}
          onRecover={runAgain}
        />
      ) : (
        <p>
          {normalizeDecisionOnlyPartial(run).state === 'completed'
            ? 'Task Capture completed.'
            : run.message}
        </p>
      )}
      {!isActive && !isLoading && (
        <div className={styles.actions}>
          {!hasProblem && (
            <Button kind="primary" busy={isStarting} disabled={isStarting} onClick={runAgain}>
              {isStarting ? 'Starting…' : 'Run again'}
            </Button>
          )}
          {receipt && receipt.reviewQueued > 0 && (
            <TaskReviewPrompt
              onOpen={() => navigate(`${AppRoutes.today}?view=tasks&taskView=review`)}
            />
          )}
        </div>
      )}
      {receipt && (
        <dl className={styles.figures}>
          <Figure label="Source reads" value={receipt.observedReads} />
          <Figure label="Tasks added" value={receipt.automaticallyAdded} />
          <Figure label="Proposed for review" value={receipt.reviewQueued} />
        </dl>
      )}
      {completedAt && (
        <p className={styles.quiet}>
          {formatTime(completedAt, 'weekdayDateTime')}
          {startedAt && ` · ${formatRunDuration(startedAt, completedAt)}`}
        </p>
      )}
      {hasProblem && !isLoading && (
        <Disclosure title="Technical details">
          <dl className={styles.facts}>
            <dt>Reason</dt>
            <dd>{receipt?.errorCode ?? 'Not recorded'}</dd>
            <dt>Run</dt>
            <dd>{run.occurrenceId}</dd>
          </dl>
        </Disclosure>
      )}
    </article>
  )
}

function Figure({ label, value }: { label: string; value: number }) {
  return (
    <div>
      <dt>{label}</dt>
      <dd>{value.toLocaleString()}</dd>
    </div>
  )
}

interface ProblemProps extends Pick<Props, 'run' | 'issues'> {
  errorCode: string | null | undefined
  isBusy: boolean
  onRecover: () => void
}

/**
 * Tells of the problem only while it is still the one to act on. Once it is superseded, expired,
 * retired or recovered, a status notice takes its place and onRecover isn't passed on.
 */
function CaptureProblem({ run, issues, errorCode, isBusy, onRecover }: ProblemProps) {
  const navigate = useNavigate()
  const recovery = occurrenceRecoveryState(run, issues)
  if (recovery !== 'current') return <RecoveryStatusNotice state={recovery} />
  const problems = problemReceipts(run)
  // The issue's problem is preferred, then that of the first receipt. The last resort is one made
  // from the error code, which also serves a failed run without problem receipts.
  const issue = problems.map((one) => issueOfStep(run, one, issues ?? [])).find(Boolean)
  // The two profiles aren't mixed: if effectiveProfile exists without a providerId, the result is
  // 'AI', not the provider of requestedProfile.
  const { providerId = 'AI' } = run.effectiveProfile ?? run.requestedProfile ?? {}
  return (
    <div className={styles.problem}>
      <RoutineProblemNotice
        problem={
          issue?.problem ??
          problems[0]?.problem ??
          routineProblemForFailure('task-capture', errorCode, false, providerId)
        }
        retryable={problems.some(({ retryable }) => retryable)}
        busy={isBusy}
        recovering={issue?.recovering}
        recoveryRunning={issue?.recoveryRunning}
        recoveryPending={issue && isAutomaticallyRetryable(issue)}
        automaticRetryAt={issue?.automaticRetryAt}
        automaticAttempts={issue?.automaticRetryAttempts}
        onRecover={onRecover}
        onNavigate={navigate}
      />
    </div>
  )
}

/** What the search has noted of itself; older runs name it only by their time. */
function useCaptureReceipt(run: RoutineOccurrence, isActive: boolean) {
  // A receipt kept in a step of the run belongs to it for sure, so it wins over a match by time.
  const own = run.stepReceipts.find(({ captureReceipt }) => captureReceipt)?.captureReceipt
  // An active run isn't looked up, as findReceipt needs the time of its end.
  const isWanted = !own && !isActive
  const { value, failure } = useRefreshed(isWanted ? 'capture receipts' : null, () =>
    BridgeClient.obligationCaptureActivity(100),
  )
  // Loading ends with a value or a failure. A failure without a value leaves the receipt
  // undefined, so the run is shown without figures.
  return {
    receipt: own ?? (value && findReceipt(run, value)),
    isLoading: isWanted && !value && !failure,
  }
}

/**
 * Looks for the receipt whose whole span lies within that of the run, both ends included. For a
 * run from 10:00 to 10:05, one from 10:01 to 10:04 fits and one from 10:04 to 10:06 doesn't.
 */
function findReceipt({ startedAt, completedAt }: RoutineOccurrence, receipts: CaptureReceipt[]) {
  if (!startedAt || !completedAt) return undefined
  const within = receipts.filter(
    (receipt) =>
      Date.parse(receipt.startedAt) >= Date.parse(startedAt) &&
      Date.parse(receipt.completedAt) <= Date.parse(completedAt),
  )
  // Several receipts within the span can't be told apart, so none is shown rather than figures
  // that may belong to another search.
  return within.length === 1 ? within[0] : undefined
}
