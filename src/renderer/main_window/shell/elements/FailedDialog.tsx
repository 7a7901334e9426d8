/*
 * Shows a small dialog with two ways out: closing it sets local state, after which nothing is
 * drawn, while trying again calls `onRetry` and leaves that state alone.
 */
import { useState } from 'react'
import { AppDialog, DialogBody, DialogFooter, DialogHeader } from './AppDialog.tsx'
import { Button } from './Button.tsx'

/** Stands for a dialog that could not be drawn. */
export function FailedDialog({ onRetry }: { onRetry: () => void }) {
  const [isOpen, setOpen] = useState(true)
  // Nothing sets this back, so a closed dialog stays away until it is mounted anew.
  if (!isOpen) return null
  const title = 'This could not be shown'
  return (
    <AppDialog size="small" ariaLabel={title} onRequestClose={() => setOpen(false)}>
      <DialogHeader title={title} />
      <DialogBody>
        <p>Your memory is safe, and the rest of the window still works.</p>
      </DialogBody>
      <DialogFooter>
        <Button onClick={() => setOpen(false)}>Close</Button>
        <Button kind="primary" onClick={onRetry}>
          Try again
        </Button>
      </DialogFooter>
    </AppDialog>
  )
}
