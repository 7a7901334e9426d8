import { useState } from 'react'
import { BridgeClient } from '../client/BridgeClient.ts'
import { describeBridgeError } from '../client/bridgeErrors.ts'
import { Notice } from '../elements/Notice.tsx'
import { SettingsSection } from '../elements/SettingsSection.tsx'
import { timeZoneDisplayName } from '../helpers/timeZoneDisplayName.ts'
import { setWorkspaceTimezone, useWorkspaceTimezone } from '../helpers/workspaceTimezone.ts'
import styles from './settings.module.css'
import { TimezoneSelect } from './TimezoneSelect.tsx'

/** The zone in which the workspace's days begin and end. */
export function TimezoneSettingsControl() {
  const timezone = useWorkspaceTimezone()
  const [open, setOpen] = useState(false)
  const [saving, setSaving] = useState(false)
  const [error, setError] = useState<string | null>(null)

  const save = async (preference: string) => {
    setSaving(true)
    setError(null)
    try {
      setWorkspaceTimezone(await BridgeClient.updateWorkspaceTimezone(preference))
    } catch (failure) {
      setError(describeBridgeError(failure))
    }
    setSaving(false)
  }

  const zoneName = timezone && timeZoneDisplayName(timezone.effectiveTimezone)
  return (
    <SettingsSection
      title="Workspace"
      summary={
        timezone?.preference === 'system' ? `System · ${zoneName}` : (zoneName ?? 'Time zone')
      }
      open={open}
      onOpenChange={setOpen}
    >
      {/* Hundreds of names, made only for somebody who reads them. */}
      {open && (
        <div className={styles.fieldRow}>
          <TimezoneSelect
            value={timezone?.preference ?? 'system'}
            systemTimezone={
              timezone?.systemTimezone ?? Intl.DateTimeFormat().resolvedOptions().timeZone
            }
            disabled={!timezone || saving}
            onChange={save}
          />
          <p role="status">{saving && 'Saving…'}</p>
        </div>
      )}
      {error && <Notice tone="danger">{error}</Notice>}
    </SettingsSection>
  )
}
