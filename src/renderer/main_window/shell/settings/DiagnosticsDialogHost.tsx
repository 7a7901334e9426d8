/*
 * Mounts the diagnostics dialog when the bridge reports a request for it, and takes it out of the
 * tree again on close, so its contents exist only while it is open.
 */
import { useEffect, useState } from 'react'
import { BridgeClient } from '../client/BridgeClient.ts'
import { AppDialog, DialogBody, DialogHeader } from '../elements/AppDialog.tsx'
import { DiagnosticsDialog } from './DiagnosticsDialog.tsx'

/** Opens the diagnostics over any screen, when the application's menu asks for them. */
export function DiagnosticsDialogHost() {
  const [open, setOpen] = useState(false)
  // Subscribed once, on mount; what `onDiagnosticsOpen` returns goes to React as the effect's
  // cleanup. A request while the dialog is open changes nothing.
  useEffect(() => BridgeClient.onDiagnosticsOpen(() => setOpen(true)), [])

  if (!open) return null
  const close = () => setOpen(false)
  return (
    <AppDialog ariaLabel="Diagnostics" onRequestClose={close}>
      <DialogHeader title="Diagnostics" closeLabel="Close diagnostics" onClose={close} />
      <DialogBody>
        <DiagnosticsDialog />
      </DialogBody>
    </AppDialog>
  )
}
