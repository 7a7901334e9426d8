/*
 * Draws one run of the queue with its state, its notes and the buttons for its details and for
 * stopping it. A null reason means that the run is at work, and this steers the badge, the texts
 * and the wording of the button. useStop sends the cancellation and keeps the button locked, while
 * State shows the progress and asks waitingText why a run waits. A row that has ended keeps its
 * place and its details but loses the stop button.
 */
import { useState } from 'react'
import { providerDisplayName } from '../../../../shared/records/aiProviders.ts'
import type { RoutineOccurrence } from '../../../../shared/records/routineOccurrence.ts'
import type {
  RoutineProgressEvent,
  RoutineWaitingReason,
} from '../../../../shared/records/routineOverview.ts'
import { RetrySchedule } from '../../../../shared/routines/automaticRetries.ts'
import { isAskedFor } from '../../../../shared/routines/occurrenceAdmission.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { OutcomeBadge } from '../../shell/routines/OutcomeBadge.tsx'
import { routineTitles } from '../../shell/routines/routineLabels.ts'
import { SourceReviewProgress } from '../../shell/routines/SourceReviewProgress.tsx'
import { useAction } from '../../shell/state/useAction.ts'
import { type TimeFormat, useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import styles from './RoutineQueue.module.css'

export interface QueuedRun {
  run: RoutineOccurrence
  /** Null when it runs. */
  reason: RoutineWaitingReason | null
}

interface Props extends QueuedRun {
  /** In the queue. */
  place: number | null
  /** It only keeps its place until the user has left the list. */
  hasEnded: boolean
  isPaused: boolean
  /** Something runs before it. */
  isBehind: boolean
  progress: RoutineProgressEvent | null
  onOpenRun: (occurrenceId: string) => void
  onCancelled: () => void
}

export function QueueRow(props: Props) {
  const { run, reason, place, hasEnded, onOpenRun } = props
  const formatTime = useTimeFormat()
  const { stop, isStopping, failure } = useStop(props)
  const name = routineTitles(run.routineIds)
  const isRunning = reason === null
  // Notes that don't apply are false or null and are filtered out, so that join leaves no stray
  // separators. A setup note takes the place of a retry note, and only a waiting run gets the
  // latter.
  const notes = [
    isRunning && run.startedAt && `Started ${formatTime(run.startedAt, 'weekdayDateTime')}`,
    setupNote(run) ?? (!isRunning && retryNote(run)),
  ].filter(Boolean)
  return (
    <li className={styles.row} data-ended={hasEnded || undefined}>
      <span className={styles.place}>{isRunning ? <OutcomeBadge outcome="running" /> : place}</span>
      <div className={styles.text}>
        <strong>{name}</strong>
        {hasEnded ? <p>No longer in the queue</p> : <State {...props} formatTime={formatTime} />}
        {notes.length > 0 && <small>{notes.join(' · ')}</small>}
        {failure && <Notice tone="danger">{failure}</Notice>}
      </div>
      <div className={styles.actions}>
        <Button
          kind="quiet"
          small
          aria-label={`View ${name} run details`}
          onClick={() => onOpenRun(run.occurrenceId)}
        >
          Details
        </Button>
        {!hasEnded && (
          <Button
            small
            aria-label={`${isRunning ? 'Stop' : 'Cancel'} ${name}`}
            disabled={isStopping}
            onClick={stop}
          >
            {isRunning
              ? isStopping
                ? 'Stopping…'
                : 'Stop'
              : isStopping
                ? 'Cancelling…'
                : 'Cancel'}
          </Button>
        )}
      </div>
    </li>
  )
}

function State(props: Props & { formatTime: TimeFormat }) {
  const { run, reason, progress } = props
  // All three are undefined for a run without progress. The message is asserted below because it
  // comes from the same progress as the work.
  const { work, phase, message } = run.progress ?? {}
  // Null for a run at work. A waiting run with saved work shows both its reason and that progress,
  // but without work only the reason. A run at work without counted work shows the message of the
  // latest event, if there is one.
  const waiting = reason && waitingText(props)
  return (
    <>
      {waiting && <p>{waiting}</p>}
      {work ? (
        <SourceReviewProgress
          label={reason ? 'Saved routine batch progress' : 'Routine batch progress'}
          message={reason ? run.message : message!}
          completed={work.completed}
          total={work.total}
          unit={work.unit}
          scopeLabel={reason ? null : work.scopeLabel}
          phase={phase}
        />
      ) : (
        !reason && (
          <p role="status">
            {progress?.message ?? (run.state === 'running' ? 'Running' : 'Starting')}
          </p>
        )
      )}
    </>
  )
}

/** It stays on its way until the run has left the list. */
function useStop({ run, onCancelled }: Props) {
  const { occurrenceId } = run
  // The action's run is renamed, since run is the occurrence here.
  const { run: act, running, failure } = useAction()
  // Outlasts the request: once the cancellation is accepted, the button must not come back to life
  // while the row is still listed.
  const [isCancelled, setCancelled] = useState(false)
  const stop = () =>
    act(
      'stop',
      async () => {
        const { cancelled } = await BridgeClient.cancelRoutine(occurrenceId)
        // False when nothing was cancelled, which frees the button for another try. The queue is
        // read again in both cases, but not when the request throws.
        setCancelled(cancelled)
        onCancelled()
      },
      (error) => describeBridgeError(error, 'Unable to cancel this run. Try again.'),
    )
  return { stop, isStopping: running !== null || isCancelled, failure }
}

function waitingText({
  run,
  reason,
  isPaused,
  isBehind,
  formatTime,
}: Props & { formatTime: TimeFormat }) {
  switch (reason) {
    case 'network':
      return 'Waiting for Internet connection'
    case 'capacity':
      return 'Waiting for AI capacity'
    case 'recovery': {
      // Each step may be absent. With a provider the text names its connection, otherwise it reads
      // "Waiting for connection recovery".
      const providerId = run.dispatch?.dependencyWait?.providerId
      const awaited = providerId ? `${providerDisplayName(providerId)} connection` : null
      return `Waiting for ${awaited ?? 'connection recovery'}`
    }
    case 'idle':
      return 'Waiting until your computer is idle'
    case 'paused':
      // The same reason covers several pauses. The pause of all routines goes before one that
      // concerns this run.
      if (isPaused) return 'Paused'
      return run.setup ? 'Review paused' : 'Paused by standing authority'
    case 'scheduled':
      return `Scheduled for ${formatTime(run.scheduledFor, 'weekdayDateTime')}`
    // Takes every reason without a text of its own. State doesn't ask for runs at work, so null
    // doesn't get here from there.
    default:
      return isBehind ? 'Waiting for the current routine' : 'Queued'
  }
}

/**
 * Null without a setup, which lets the ?? in QueueRow go on to the retry note.
 */
function setupNote({ setup }: RoutineOccurrence) {
  if (!setup) return null
  return setup.phase === 'extended' ? 'History review' : 'Initial setup'
}

function retryNote(run: RoutineOccurrence) {
  const { retry } = run
  if (!retry) return null
  // Must come before the automatic texts, or a retry that was asked for would be called automatic.
  if (isAskedFor(run)) return 'Retry'
  // Supervision goes on for as long as there is hope: a number would stand still.
  if (retry.supervision) return 'Retrying automatically'
  // A missing attempt counts as the first. The total is the length of RetrySchedule: if that had 4
  // entries, attempt 2 would read "attempt 2 of 4".
  return `Retrying automatically · attempt ${retry.attempt ?? 1} of ${RetrySchedule.length}`
}
