/*
 * Shows the workspace's time zone and saves another as soon as it is picked. `useTimezoneChoice`
 * keeps the picked value on display during the save and puts each result into the shared time zone
 * state, which the control reads back.
 */
import { useRef, useState } from 'react'
import { BridgeClient } from '../client/BridgeClient.ts'
import { Notice } from '../elements/Notice.tsx'
import { SettingsSection } from '../elements/SettingsSection.tsx'
import { timeZoneDisplayName } from '../helpers/timeZoneDisplayName.ts'
import { useAction } from '../state/useAction.ts'
import { setWorkspaceTimezone, useWorkspaceTimezone } from '../state/workspaceTimezone.ts'
import styles from './settings.module.css'
import { TimezoneSelect } from './TimezoneSelect.tsx'

/** The zone in which the workspace's days begin and end. */
export function TimezoneSettingsControl() {
  const timezone = useWorkspaceTimezone()
  const { chosen, error, choose } = useTimezoneChoice()

  // Stays undefined without a time zone, and the summary then reads "Time zone".
  const zoneName = timezone && timeZoneDisplayName(timezone.effectiveTimezone)
  return (
    <SettingsSection
      title="Workspace"
      summary={
        timezone?.preference === 'system' ? `System · ${zoneName}` : (zoneName ?? 'Time zone')
      }
    >
      {/* Hundreds of names, made only for somebody who reads them. */}
      {() => (
        <>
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
          {error && <Notice tone="danger">{error}</Notice>}
        </>
      )}
    </SettingsSection>
  )
}

/** Another zone may be chosen while one is saved; only the latest is saved next. */
function useTimezoneChoice() {
  const [chosen, setChosen] = useState<string | null>(null)
  const { run, failure } = useAction()
  // A ref, because the running loop must see choices made after it began; a state value would stay
  // as its closure found it.
  const latest = useRef('')

  const choose = (preference: string) => {
    latest.current = preference
    setChosen(preference)
    return run('save', async () => {
      try {
        let saved: string
        // If B and then C are picked while A is being saved, the loop finds C in `latest` when A
        // is done, goes round once more with C and passes over B.
        do {
          saved = latest.current
          setWorkspaceTimezone(await BridgeClient.updateWorkspaceTimezone(saved))
        } while (saved !== latest.current)
      } finally {
        // Also runs after a failure: the picker then drops the unsaved choice and shows the
        // workspace's preference again.
        setChosen(null)
      }
    })
  }
  return { chosen, error: failure, choose }
}
