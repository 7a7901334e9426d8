import { useRef, useState } from 'react'
import { BridgeClient } from '../client/BridgeClient.ts'
import { Notice } from '../elements/Notice.tsx'
import { SettingsSection } from '../elements/SettingsSection.tsx'
import { timeZoneDisplayName } from '../helpers/timeZoneDisplayName.ts'
import { setWorkspaceTimezone, useWorkspaceTimezone } from '../helpers/workspaceTimezone.ts'
import { useAction } from '../state/useAction.ts'
import styles from './settings.module.css'
import { TimezoneSelect } from './TimezoneSelect.tsx'

/** The zone in which the workspace's days begin and end. */
export function TimezoneSettingsControl() {
  const timezone = useWorkspaceTimezone()
  const [open, setOpen] = useState(false)
  const { chosen, error, choose } = useTimezoneChoice()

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
            value={chosen ?? timezone?.preference ?? 'system'}
            systemTimezone={
              timezone?.systemTimezone ?? Intl.DateTimeFormat().resolvedOptions().timeZone
            }
            disabled={!timezone}
            onChange={choose}
          />
          <p role="status">{chosen && 'Saving…'}</p>
        </div>
      )}
      {error && <Notice tone="danger">{error}</Notice>}
    </SettingsSection>
  )
}

/**
 * Who goes through the list with the keyboard chooses a zone with every key. So it can't be disabled
 * while one is saved, and only the latest is saved next.
 */
function useTimezoneChoice() {
  const [chosen, setChosen] = useState<string | null>(null)
  const { run, failure } = useAction()
  const latest = useRef('')

  const choose = (preference: string) => {
    latest.current = preference
    setChosen(preference)
    return run('save', async () => {
      try {
        let saved: string
        do {
          saved = latest.current
          setWorkspaceTimezone(await BridgeClient.updateWorkspaceTimezone(saved))
        } while (saved !== latest.current)
      } finally {
        setChosen(null)
      }
    })
  }
  return { chosen, error: failure, choose }
}
