import { useState } from 'react'
import { SettingsSection } from '../elements/SettingsSection.tsx'
import { DiagnosticsDialog } from './DiagnosticsDialog.tsx'

export function DiagnosticsSettingsSection() {
  const [open, setOpen] = useState(false)
  return (
    <SettingsSection
      title="Diagnostics"
      summary="Local application logs"
      anchor="diagnostics"
      open={open}
      onOpenChange={setOpen}
    >
      {/* Looks at the log only while somebody looks at it. */}
      {open && <DiagnosticsDialog />}
    </SettingsSection>
  )
}
