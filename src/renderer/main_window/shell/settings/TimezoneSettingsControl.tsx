import { BridgeClient } from '../client/BridgeClient.ts'
import { Notice } from '../elements/Notice.tsx'
import { SettingsSection } from '../elements/SettingsSection.tsx'
import { timeZoneDisplayName } from '../helpers/timeZoneDisplayName.ts'
import { useSavedChoice } from '../state/useSavedChoice.ts'
import { setWorkspaceTimezone, useWorkspaceTimezone } from '../state/workspaceTimezone.ts'
import styles from './settings.module.css'
import { TimezoneSelect } from './TimezoneSelect.tsx'

/** The zone in which the workspace's days begin and end. */
export function TimezoneSettingsControl() {
  const timezone = useWorkspaceTimezone()
  const { chosen, failure, choose } = useSavedChoice(async (preference: string) =>
    setWorkspaceTimezone(await BridgeClient.updateWorkspaceTimezone(preference)),
  )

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
          {failure && <Notice tone="danger">{failure}</Notice>}
        </>
      )}
    </SettingsSection>
  )
}
