/*
 * Shows a button that opens a confirmation dialog, and reports the result beside the button once
 * the dialog has closed. A checkbox switches between two actions handed in by the parent, clearing
 * finished runs or resetting the tracking as well, and the title, text and button label follow it.
 * A failure keeps the dialog open with its message, so the user can try again or cancel.
 */
import { Trash2 } from 'lucide-react'
import { useRef, useState } from 'react'
import { describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import {
  AppDialog,
  DialogBody,
  DialogFooter,
  DialogHeader,
} from '../../shell/elements/AppDialog.tsx'
import { Button } from '../../shell/elements/Button.tsx'
import { Checkbox } from '../../shell/elements/Checkbox.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { useAction } from '../../shell/state/useAction.ts'
import styles from './ClearHistoryDialog.module.css'

/**
 * Both must reject on failure: a promise that resolves is taken as done, and the dialog closes.
 */
interface Props {
  onClear: () => Promise<{ clearedCount: number }>
  onReset: () => Promise<unknown>
}

/** Empties History, or begins to keep track of the routines anew. */
export function ClearHistoryDialog({ onClear, onReset }: Props) {
  const [isOpen, setOpen] = useState(false)
  const [isReset, setReset] = useState(false)
  const [outcome, setOutcome] = useState<string | null>(null)
  const { run, running, failure, setFailure } = useAction()
  // Receives the first focus when the dialog opens, so pressing Enter straight away cancels
  // instead of clearing.
  const cancelButton = useRef<HTMLButtonElement>(null)
  // While true, the dialog can't be closed, and the checkbox and both footer buttons are disabled.
  // So the wording keeps matching the action that was started.
  const isRunning = running !== null

  // Each opening starts afresh: the last result and failure are gone, and the checkbox is off, so
  // a reset has to be chosen anew each time.
  const open = () => {
    setOutcome(null)
    setFailure(null)
    setReset(false)
    setOpen(true)
  }
  const act = () =>
    run(
      'clear',
      async () => {
        if (isReset) {
          await onReset()
          setOutcome('Routine tracking reset.')
        } else {
          const { clearedCount } = await onClear()
          // A count of 0 isn't a failure: the dialog still closes, with a text saying that there
          // was nothing to clear.
          setOutcome(clearedCount > 0 ? 'History cleared.' : 'No finished runs to clear.')
        }
        // Comes after the awaited call, so a rejection skips both the outcome and the closing.
        setOpen(false)
      },
      (error) => describeBridgeError(error, 'History could not be cleared. Try again.'),
    )

  return (
    <div className={styles.clear}>
      <Button kind="quiet" small icon={<Trash2 size={14} aria-hidden />} onClick={open}>
        Clear history
      </Button>
      {outcome && <p role="status">{outcome}</p>}
      {isOpen && (
        <AppDialog
          ariaLabel="Clear work history"
          size="small"
          closeDisabled={isRunning}
          initialFocusRef={cancelButton}
          onRequestClose={() => setOpen(false)}
        >
          <DialogHeader title={isReset ? 'Reset routine tracking?' : 'Clear work history?'} />
          <DialogBody>
            <p>
              {isReset
                ? 'Clear previous runs and recovery issues, cancel queued runs, and restart catch-up tracking from now.'
                : 'Remove all finished runs from History. Active work and unresolved issues are kept.'}
            </p>
            <Checkbox
              label="Also reset routine tracking"
              checked={isReset}
              disabled={isRunning}
              onChange={({ target }) => setReset(target.checked)}
            />
            <p className={styles.quiet}>
              Schedules, settings, results, and pending reviews are kept.
              {isReset && ' A routine already running can finish and create a new record.'}
            </p>
            {failure && <Notice tone="danger">{failure}</Notice>}
          </DialogBody>
          <DialogFooter>
            <Button ref={cancelButton} disabled={isRunning} onClick={() => setOpen(false)}>
              Cancel
            </Button>
            <Button kind="danger" busy={isRunning} disabled={isRunning} onClick={act}>
              {isReset
                ? isRunning
                  ? 'Resetting…'
                  : 'Reset tracking'
                : isRunning
                  ? 'Clearing…'
                  : 'Clear history'}
            </Button>
          </DialogFooter>
        </AppDialog>
      )}
    </div>
  )
}
