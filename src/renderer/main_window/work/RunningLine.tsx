/*
 * Shows the step, message and count of one running routine beside a button that cancels it.
 * Cancelling goes through `useAction`, and the button is disabled while that reports something
 * running, so a second press can't send another request.
 */
import { X } from 'lucide-react'
import type { RoutineProgressEvent } from '../../../shared/records/routineOverview.ts'
import { BridgeClient } from '../shell/client/BridgeClient.ts'
import { IconButton } from '../shell/elements/IconButton.tsx'
import { OutcomeBadge } from '../shell/routines/OutcomeBadge.tsx'
import { useAction } from '../shell/state/useAction.ts'
import styles from './RunningLine.module.css'

/** What runs now, in the one line that is free for it, and the way to stop it. */
export function RunningLine({ progress }: { progress: RoutineProgressEvent }) {
  const { run, running } = useAction()
  const { occurrenceId, currentStep, message } = progress
  // The occurrence id is both the name of the action and what the bridge is asked to cancel: this
  // one run, not the routine.
  const cancel = () => run(occurrenceId, () => BridgeClient.cancelRoutine(occurrenceId))
  return (
    <div className={styles.line}>
      <p role="status" aria-live="polite" title={`${currentStep} · ${message}`}>
        <OutcomeBadge outcome="running" />
        <span className={styles.text}>
          <strong>{currentStep}</strong> {message}
        </span>
        <Count {...progress} />
      </p>
      <IconButton
        label="Cancel routine"
        icon={<X size={16} aria-hidden />}
        small
        disabled={running !== null}
        onClick={cancel}
      />
    </div>
  )
}

/**
 * A total of 0 draws nothing instead of "0/0", and one `daily-briefing` among the ids is enough to
 * hide the count. Otherwise 3 of 12 with the unit "files" reads "3/12 files", and without `work`
 * just "3/12".
 */
function Count({ routineIds, completed, total, work }: RoutineProgressEvent) {
  // Its steps say nothing about how long it will take.
  if (total === 0 || routineIds.includes('daily-briefing')) return null
  return (
    <span className={styles.count}>
      {completed.toLocaleString()}/{total.toLocaleString()}
      {work && <span className={styles.unit}> {work.unit}</span>}
    </span>
  )
}
