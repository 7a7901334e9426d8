/*
 * Draws one issue as a card: it settles which problem to show, hands that to
 * `RoutineProblemNotice` and supplies the recover and dismiss actions behind its buttons. Both
 * actions share one `useAction`, so the card has a single busy state and a single failure text for
 * the two. The ids for the bridge come from the issue itself, while the words shown come from its
 * user-action form where there is one. Once an action has gone through, `onChanged` tells the
 * parent, since the card changes nothing of the issue itself.
 */
import { useNavigate } from 'react-router'
import type { RoutineIssue } from '../../../../shared/records/routineOverview.ts'
import { routineTitle } from '../../../../shared/routines/BuiltInRoutines.ts'
import { userActionIssue } from '../../../../shared/routines/issueAttention.ts'
import { routineProblemForFailure } from '../../../../shared/routines/routineProblem.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { isAlreadyRecoveredConflict } from '../client/bridgeErrors.ts'
import { Button } from '../elements/Button.tsx'
import { Disclosure } from '../elements/Disclosure.tsx'
import { Notice } from '../elements/Notice.tsx'
import { countLabel } from '../helpers/countLabel.ts'
import { useAction } from '../state/useAction.ts'
import { useTimeFormat } from '../state/useTimeFormat.ts'
import { RoutineProblemNotice } from './RoutineProblemNotice.tsx'
import styles from './recovery.module.css'

interface Props {
  issue: RoutineIssue
  /** What else waits for the same thing. */
  others: RoutineIssue[]
  title: string
  onChanged: () => void
  onOpenRun: (occurrenceId: string) => void
}

/** One matter that needs the user before its routines can go on. */
export function RecoveryIssueCard({ issue, others, title, onChanged, onOpenRun }: Props) {
  const navigate = useNavigate()
  const formatTime = useTimeFormat()
  const { run, running, failure } = useAction<'recover' | 'dismiss'>()
  // What is shown can differ from what is acted on: the ids and `retryable` below are read from
  // `issue`, not from `shown`.
  const shown = userActionIssue(issue) ?? issue
  const { routineId, stepId, occurrenceId, retryable, captureReceipt } = issue
  // A problem that came with the issue wins. Otherwise one is derived from a code, and the
  // receipt's error code goes before the issue's own: with both set, `shown.code` isn't used.
  const problem =
    shown.problem ??
    routineProblemForFailure(routineId, captureReceipt?.errorCode ?? shown.code, retryable)

  const recover = () =>
    run('recover', async (signal) => {
      // Retryable work goes on in the same occurrence at the failed step, so there is no other run
      // to open.
      try {
        if (retryable) await BridgeClient.retryRoutine(occurrenceId, stepId)
        else {
          // A new run is known only by the id in this answer, so History can't be opened before it
          // has come.
          const started = await BridgeClient.runRoutineNow(routineId)
          // Whoever has gone on to something else isn't led back.
          if (!signal.aborted) onOpenRun(started.occurrenceId)
        }
      } catch (error) {
        // If the matter was already recovered, the wish is fulfilled: the error is dropped and
        // `onChanged` still runs. Any other error leaves through `run` and skips it.
        if (!isAlreadyRecoveredConflict(error)) throw error
      }
      // This doesn't ask for the signal: the issue has changed even if the user has gone
      // elsewhere.
      onChanged()
    })
  const dismiss = () =>
    run('dismiss', async () => {
      await BridgeClient.dismissRoutineIssue(issue)
      onChanged()
    })

  return (
    <article className={styles.card} data-incident={problem.supervision ? true : undefined}>
      <p className={styles.title}>{title}</p>
      <RoutineProblemNotice
        problem={problem}
        retryable={retryable}
        busy={running !== null}
        recovering={shown.recovering}
        recoveryRunning={shown.recoveryRunning}
        automaticRetryAt={shown.automaticRetryAt}
        automaticAttempts={shown.automaticRetryAttempts}
        onRecover={recover}
        onNavigate={navigate}
        onDismiss={dismiss}
        dismissing={running === 'dismiss'}
      />
      {failure && <Notice tone="danger">{failure}</Notice>}
      <Disclosure title="Details" className={styles.details}>
        <p>{shown.summary}</p>
        <small>
          {countLabel(issue.occurrenceCount, 'affected run')} · Last attempt{' '}
          {formatTime(issue.lastSeenAt, 'dateTime')}
        </small>
        <Button kind="quiet" small onClick={() => onOpenRun(occurrenceId)}>
          View run history
        </Button>
        {others.map((other) => (
          <Button key={other.id} kind="quiet" small onClick={() => onOpenRun(other.occurrenceId)}>
            View {routineTitle(other.routineId)} history
          </Button>
        ))}
      </Disclosure>
    </article>
  )
}
