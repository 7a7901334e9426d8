/*
 * Draws three checkboxes for one connector and passes each press on as a change of a single field.
 * It keeps no state, so a tick moves only when the parent hands down a changed `entry`. Read and
 * Write don't depend on each other here, but both are locked while the connector is off.
 */
import type { ConnectorStatusListEntry } from '../../../../shared/records/connectors.ts'
import { Checkbox } from '../elements/Checkbox.tsx'
import type { Switches } from './connectorSettingsView.ts'
import styles from './connectors.module.css'

interface Props {
  entry: ConnectorStatusListEntry
  disabled: boolean
  /**
   * Gets only the field that was pressed, such as `{ writeEnabled: true }`. The receiver has to
   * complete it from the entry, as `changeSwitches` does.
   */
  onChange: (change: Partial<Switches>) => void
}

/** Whether mail, a calendar or files may be read and changed. */
export function ConnectorSwitches({ entry, disabled, onChange }: Props) {
  const { displayName, connectionState, enabled, readEnabled, writeEnabled } = entry
  return (
    <div className={styles.switches}>
      <Checkbox
        role="switch"
        label={displayName}
        // The account counts as connected as long as any part of it is.
        description={connectionState === 'authentication-required' && 'Sign-in required'}
        checked={enabled}
        disabled={disabled}
        onChange={({ target }) => onChange({ enabled: target.checked })}
      />
      <Checkbox
        label="Read"
        aria-label={`Allow read access to ${displayName}`}
        checked={readEnabled}
        disabled={disabled || !enabled}
        onChange={({ target }) => onChange({ readEnabled: target.checked })}
      />
      <Checkbox
        label="Write"
        aria-label={`Allow write access to ${displayName}`}
        checked={writeEnabled}
        disabled={disabled || !enabled}
        onChange={({ target }) => onChange({ writeEnabled: target.checked })}
      />
    </div>
  )
}
