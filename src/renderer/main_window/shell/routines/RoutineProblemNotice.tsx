/*
 * Shows a routine's problem in one of two views: quiet progress while the work goes on by itself,
 * or the full notice with buttons when someone has to act. `RoutineProblemNotice` makes that
 * choice from the supervision, the recovery flags and the kind of action that
 * `routineProblemAction` names. Nothing is kept in state here: whoever draws the notice passes in
 * what is under way and takes the presses through callbacks. Only the feedback is opened directly.
 */
import { RotateCcw } from 'lucide-react'
import type { RoutineProblem } from '../../../../shared/records/routineProgress.ts'
import { allowsAutomaticRetry } from '../../../../shared/routines/allowsAutomaticRetry.ts'
import { RetrySchedule } from '../../../../shared/routines/automaticRetries.ts'
import { withRuntimeRetryAllowed } from '../../../../shared/routines/withRuntimeRetryAllowed.ts'
import { Button } from '../elements/Button.tsx'
import { Disclosure } from '../elements/Disclosure.tsx'
import { openFeedback } from '../service/feedback/openFeedback.ts'
import styles from './RoutineProblemNotice.module.css'
import { routineProblemAction, routineProblemDescription } from './routineProblemAction.ts'

interface Props {
  problem: RoutineProblem
  /** The work that failed can go on where it stopped. */
  retryable: boolean
  /** Something that was pressed here is on its way. */
  busy?: boolean
  /** A run that makes up for the failure waits or runs. */
  recovering?: boolean
  /**
   * Takes "Retry now" away, as the recovery is no longer waiting.
   */
  recoveryRunning?: boolean
  /** Such a run is still to be made. */
  recoveryPending?: boolean
  /**
   * Only whether it is set matters here; the time itself isn't shown.
   */
  automaticRetryAt?: string | null
  automaticAttempts?: number
  /** Retries the work, or does it anew. */
  onRecover: () => void
  onNavigate: (path: string) => void
  /**
   * Without it there is no Dismiss button.
   */
  onDismiss?: () => void
  dismissing?: boolean
  /**
   * Adds "Check again" beside the report button; with other kinds of action it has no effect.
   */
  onRecheckStorage?: () => void
}

/** What went wrong with a routine and what can be done about it, wherever it shows. */
export function RoutineProblemNotice(props: Props) {
  const { problem, recovering = false, recoveryPending = false } = props
  const { supervision } = problem
  const isReport = routineProblemAction(problem).kind === 'report'
  // Supervision counts here only as long as it asks nothing of the user.
  const isSupervised = supervision !== undefined && !supervision.userActionRequired
  // A demand on the user rules out the progress view, whatever else is under way. A problem to
  // report needs supervision to get it: with `recovering` true but no supervision, a 'report'
  // problem still goes to `ProblemView`, so its report button stays in sight.
  const goesOnByItself =
    !supervision?.userActionRequired &&
    (!isReport || isSupervised) &&
    (recovering || recoveryPending || isSupervised)
  return goesOnByItself ? <RecoveryProgress {...props} /> : <ProblemView {...props} />
}

function RecoveryProgress(props: Props) {
  const { problem, retryable, busy = false, recoveryRunning = false, onRecover } = props
  // The user may start early what would otherwise be waited for, but only if the work is
  // retryable, no recovery runs yet and the problem passes the automatic retry rule with runtime
  // retries allowed.
  const canRetryNow =
    retryable && !recoveryRunning && allowsAutomaticRetry(withRuntimeRetryAllowed(problem))
  return (
    <section
      role="status"
      aria-label={props.automaticRetryAt ? 'Automatic recovery' : 'Recovery progress'}
      className={styles.progress}
    >
      <strong>{recoveryHeading(props)}</strong>
      <p>Saved results are kept.</p>
      <Disclosure title="Run details" className={styles.details}>
        <p>{problem.summary}</p>
        {canRetryNow && (
          <Button kind="quiet" small busy={busy} disabled={busy} onClick={onRecover}>
            {busy ? 'Starting…' : 'Retry now'}
          </Button>
        )}
      </Disclosure>
    </section>
  )
}

function recoveryHeading({ problem, automaticRetryAt, recovering }: Props) {
  const { supervision } = problem
  // Supervision decides the heading alone: in 'cooldown' it reads "Will retry automatically" even
  // if `automaticRetryAt` is null.
  if (supervision) {
    return supervision.status === 'cooldown'
      ? 'Will retry automatically'
      : 'Recovering automatically'
  }
  // A set retry time goes before `recovering`, so with both the heading is "Retrying
  // automatically".
  if (automaticRetryAt) return 'Retrying automatically'
  return recovering ? 'Finishing remaining work' : 'Remaining work pending'
}

function ProblemView(props: Props) {
  const { problem, automaticAttempts = 0 } = props
  const { kind } = routineProblemAction(problem)
  // The sentence below spells out "three" while this check counts the entries of `RetrySchedule`,
  // so the two have to be changed together. Missing attempts count as 0.
  const isGivenUp =
    kind !== 'report' && !problem.supervision && automaticAttempts >= RetrySchedule.length
  return (
    <section aria-label="What happened" className={styles.notice}>
      <div className={styles.text}>
        <strong>{problem.summary}</strong>
        {isGivenUp && <p>Automatic recovery tried three times without finishing.</p>}
        <p>{routineProblemDescription(problem)}</p>
      </div>
      <div className={styles.actions}>
        <ProblemActions {...props} />
      </div>
    </section>
  )
}

function ProblemActions(props: Props) {
  const { problem, retryable, busy = false, recovering = false, dismissing = false } = props
  const { onRecover, onNavigate, onDismiss, onRecheckStorage } = props
  const { label, kind, href } = routineProblemAction(problem)
  const isReport = kind === 'report'
  // `busy` may also stand for a dismissal, as it does in `RecoveryIssueCard`. Without this test
  // the recovery button would say "Starting…" while the notice is being dismissed.
  const isStarting = busy && !dismissing
  /** The button tries again by itself. */
  const isRecovery = !isReport && !href
  // A start under way goes before a queued recovery, and both replace the usual label: with
  // `recovering` set and nothing starting, "Try again" becomes "Recovery queued".
  const recoveryLabel = (rest: string) => {
    if (isStarting) return problem.action === 'check-storage' ? 'Checking…' : 'Starting…'
    return recovering ? 'Recovery queued' : rest
  }
  // The order matters: a report opens the feedback, then any `href` is followed, and what is left,
  // 'retry' and 'run' alike, goes to `onRecover`. The owner of that callback decides between going
  // on and starting anew.
  const press = () => {
    if (isReport) openFeedback()
    else if (href) onNavigate(href)
    else onRecover()
  }
  // The first button is disabled only if it recovers; one that navigates or reports can be pressed
  // while something is busy. Where it navigates, a second button offers the recovery itself,
  // except for memory health and supervised problems.
  return (
    <>
      <Button
        small
        busy={isRecovery && isStarting}
        disabled={isRecovery && (busy || recovering)}
        onClick={press}
      >
        {isRecovery ? recoveryLabel(label) : label}
      </Button>
      {isReport && onRecheckStorage && (
        <Button kind="quiet" small busy={busy} disabled={busy} onClick={onRecheckStorage}>
          {busy ? 'Checking…' : 'Check again'}
        </Button>
      )}
      {href && problem.action !== 'memory-health' && !problem.supervision && (
        <Button
          kind="quiet"
          small
          icon={<RotateCcw size={14} aria-hidden />}
          busy={isStarting}
          disabled={busy || recovering}
          onClick={onRecover}
        >
          {recoveryLabel(retryable ? 'Try again' : 'Run again')}
        </Button>
      )}
      {!isReport && (
        <Button kind="quiet" small onClick={openFeedback}>
          Report problem
        </Button>
      )}
      {onDismiss && (
        <Button
          kind="quiet"
          small
          title="Dismiss this notice. The run stays in History; new failures will still appear."
          disabled={busy}
          onClick={onDismiss}
        >
          {dismissing ? 'Dismissing…' : 'Dismiss'}
        </Button>
      )}
    </>
  )
}
