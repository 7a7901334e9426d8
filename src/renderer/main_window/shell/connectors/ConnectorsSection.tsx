import { ContentPulseSettings } from '../../today/linkedin/ContentPulseSettings.tsx'
import { LinkedInSettings } from '../../today/linkedin/LinkedInSettings.tsx'
import { SettingsSection } from '../elements/SettingsSection.tsx'
import { ConnectedAccounts } from './ConnectedAccounts.tsx'
import { useConnectorSettings } from './useConnectorSettings.ts'

/** What the assistant reaches outside this computer, and what it may do there. */
export function ConnectorsSection() {
  const settings = useConnectorSettings()
  const { view, failure } = settings
  const unknown = failure ? 'Unavailable' : 'Checking…'
  return (
    <SettingsSection
      title="Tools & connectors"
      summary={view ? `${view.enabledCount} enabled` : unknown}
      anchor="connectors"
    >
      {/* Asks the AIs only while somebody looks. */}
      {() => (
        <>
          <ConnectedAccounts settings={settings} />
          <LinkedInSettings />
          <ContentPulseSettings />
        </>
      )}
    </SettingsSection>
  )
}
