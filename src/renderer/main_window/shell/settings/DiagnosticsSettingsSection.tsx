import { SettingsSection } from '../elements/SettingsSection.tsx'
import { DiagnosticsDialog } from './DiagnosticsDialog.tsx'

export function DiagnosticsSettingsSection() {
  return (
    <SettingsSection title="Diagnostics" summary="Local application logs" anchor="diagnostics">
      {/* Looks at the log only while somebody looks at it. */}
      {() => <DiagnosticsDialog />}
    </SettingsSection>
  )
}
