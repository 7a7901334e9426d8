/*
 * Shows one tool as a disclosure with its state in the note and its switches inside. The
 * connector's id decides between the fields for browser research and those for other tools. Both
 * kinds send a partial change to `changeConnector`, which completes it, shows it at once and saves
 * it; the switches of that connector are disabled meanwhile.
 */
import type { ConnectorStatusListEntry } from '../../../../shared/records/connectors.ts'
import { Checkbox } from '../elements/Checkbox.tsx'
import { Disclosure } from '../elements/Disclosure.tsx'
import styles from './connectors.module.css'
import type { ConnectorSettings } from './useConnectorSettings.ts'

interface Props {
  entry: ConnectorStatusListEntry
  settings: ConnectorSettings
}

/** What an AI uses besides the user's accounts. */
export function ToolCard({ entry, settings }: Props) {
  const { connectorId, displayName, sourceDisplayName, enabled, readEnabled } = entry
  const isBrowser = connectorId === 'browser-research'
  // Browser research counts as on only with read access: enabled without read gives "Disabled",
  // where another tool would say "Enabled". Must agree with `isOn` in `BrowserFields`, or note and
  // switch contradict each other.
  const isOn = enabled && (readEnabled || !isBrowser)
  const Fields = isBrowser ? BrowserFields : ToolFields
  return (
    <Disclosure
      className={styles.tool}
      title={displayName}
      note={[sourceDisplayName, isOn ? 'Enabled' : 'Disabled'].filter(Boolean).join(' · ')}
    >
      <div className={styles.fields}>
        <Fields entry={entry} settings={settings} />
      </div>
    </Disclosure>
  )
}

/**
 * One switch stands for all three fields. With `enabled` alone, `changeSwitches` would turn on
 * reading for an idle tool but leave writing off.
 */
function ToolFields({ entry, settings: { isSaving, changeConnector } }: Props) {
  return (
    <Checkbox
      role="switch"
      label="Enable tool"
      checked={entry.enabled}
      disabled={isSaving(entry.connectorId)}
      onChange={({ target: { checked } }) =>
        changeConnector(entry, { enabled: checked, readEnabled: checked, writeEnabled: checked })
      }
    />
  )
}

/**
 * Switching research on leaves `writeEnabled` as it was. Switching it off clears that too, through
 * `changeSwitches`, so browser actions must be allowed anew afterwards.
 */
function BrowserFields({ entry, settings: { isSaving, changeConnector } }: Props) {
  const { connectorId, runtimeProviderId, enabled, readEnabled, writeEnabled } = entry
  const isOn = enabled && readEnabled
  return (
    <>
      <Checkbox
        // Other settings lead here.
        id={`browser-research-${runtimeProviderId}`}
        role="switch"
        label="Research"
        description="Uses automation in your signed-in browser. Some sites, including LinkedIn, prohibit automated access and may restrict your account. Use at your own risk."
        checked={isOn}
        disabled={isSaving(connectorId)}
        onChange={({ target: { checked } }) =>
          changeConnector(entry, { enabled: checked, readEnabled: checked })
        }
      />
      {isOn && (
        <Checkbox
          role="switch"
          label="Allow browser actions"
          description="Full control: submit forms and take actions on your behalf."
          checked={writeEnabled}
          disabled={isSaving(connectorId)}
          onChange={({ target }) => changeConnector(entry, { writeEnabled: target.checked })}
        />
      )}
    </>
  )
}
