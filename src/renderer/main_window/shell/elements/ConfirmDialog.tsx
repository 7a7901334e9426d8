import { type ReactNode, type RefObject, useId, useRef } from 'react'
import { useAction } from '../state/useAction.ts'
import { AppDialog, DialogBody, DialogFooter, DialogHeader } from './AppDialog.tsx'
import { Button } from './Button.tsx'
import { Notice } from './Notice.tsx'

interface Props {
  eyebrow?: string
  /** The question. */
  title: string
  /** What will happen. */
  children: ReactNode
  actionLabel: string
  /** Stands on the button while the action runs. */
  runningLabel?: string
  icon?: ReactNode
  returnFocusRef?: RefObject<HTMLElement | null>
  /** When it fails, the dialog stays and says why. */
  onConfirm: () => Promise<unknown>
  onClose: () => void
}

/** Asks before something that can't be taken back. */
export function ConfirmDialog({
  eyebrow,
  title,
  children,
  actionLabel,
  runningLabel = actionLabel,
  icon,
  returnFocusRef,
  onConfirm,
  onClose,
}: Props) {
  const titleId = useId()
  const cancelButton = useRef<HTMLButtonElement>(null)
  const { run, running, failure } = useAction()
  const isRunning = running !== null
  const confirm = () =>
    run('confirm', async (signal) => {
      await onConfirm()
      if (!signal.aborted) onClose()
    })

  return (
    <AppDialog
      ariaLabelledBy={titleId}
      size="small"
      closeDisabled={isRunning}
      // Whoever presses Enter without reading changes nothing.
      initialFocusRef={cancelButton}
      returnFocusRef={returnFocusRef}
      onRequestClose={onClose}
    >
      <DialogHeader eyebrow={eyebrow} title={title} titleId={titleId} />
      <DialogBody>
        <p>{children}</p>
        {failure && <Notice tone="danger">{failure}</Notice>}
      </DialogBody>
      <DialogFooter>
        <Button ref={cancelButton} disabled={isRunning} onClick={onClose}>
          Cancel
        </Button>
        <Button kind="danger" icon={icon} busy={isRunning} disabled={isRunning} onClick={confirm}>
          {isRunning ? runningLabel : actionLabel}
        </Button>
      </DialogFooter>
    </AppDialog>
  )
}
