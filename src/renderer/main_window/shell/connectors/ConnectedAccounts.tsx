/*
 * Shows the connector settings from `useConnectorSettings` and sends presses back through the same
 * object. Mounting it, or a change of `revisions`, starts a recheck, as the Refresh button does.
 * The head and the failure notices are drawn at once, while the accounts and tools wait until
 * `view` exists. A failure to save takes the place of a failure to load or check, so at most one
 * of the two is on screen.
 */
import { ExternalLink, RefreshCw } from 'lucide-react'
import { use, useEffect, useEffectEvent, useState } from 'react'
import { providerDisplayName } from '../../../../shared/records/aiProviders.ts'
import { RuntimeConnectionContext } from '../ai/connection/RuntimeConnectionContext.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { Button } from '../elements/Button.tsx'
import { Notice } from '../elements/Notice.tsx'
import { showWhole } from '../elements/showWhole.ts'
import settingsStyles from '../settings/settings.module.css'
import { AccountCard } from './AccountCard.tsx'
import styles from './connectors.module.css'
import { ToolCard } from './ToolCard.tsx'
import type { ConnectorSettings } from './useConnectorSettings.ts'

export function ConnectedAccounts({ settings }: { settings: ConnectorSettings }) {
  const { view, saveFailure, failure, isChecking, recheck } = settings
  const { revisions } = use(RuntimeConnectionContext)
  // `recheck` is a new function at each render of its owner. As a dependency of the effect it
  // would start a check after each such render, and the check itself causes renders.
  const recheckNow = useEffectEvent(recheck)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another account may have other connectors.
  useEffect(() => {
    void recheckNow()
  }, [revisions])

  return (
    <>
      <div className={styles.head}>
        <h3 className={settingsStyles.heading}>Connected accounts</h3>
        {view?.providerIds.map((providerId) => (
          <Button
            key={providerId}
            kind="quiet"
            small
            icon={<ExternalLink size={14} aria-hidden />}
            onClick={() =>
              BridgeClient.openExternal(
                providerId === 'openai' ? 'openai-connectors' : 'connector-setup',
              )
            }
          >
            {providerDisplayName(providerId)} connections
          </Button>
        ))}
        <Button
          small
          icon={<RefreshCw size={14} aria-hidden />}
          busy={isChecking}
          disabled={isChecking}
          onClick={recheck}
        >
          {isChecking ? 'Refreshing…' : 'Refresh'}
        </Button>
      </div>
      <p className={settingsStyles.note}>
        Account choices apply across ChatGPT and Claude. Access remains set per resource.
      </p>
      {saveFailure ? (
        <div ref={showWhole} className={styles.failure}>
          <Notice tone="danger">{saveFailure}</Notice>
        </div>
      ) : (
        failure && <Notice tone="danger">{failure}</Notice>
      )}
      {view && <Connections settings={settings} view={view} />}
    </>
  )
}

interface Props {
  settings: ConnectorSettings
  /**
   * Null until the first list has arrived, so the parent mounts `Connections` only after that.
   */
  view: NonNullable<ConnectorSettings['view']>
}

function Connections({ settings, view }: Props) {
  const { providerIds, mailboxes, tools } = view
  // One account that lacks a choice is enough, in whichever mailbox group it stands.
  const mustChoose = mailboxes.some((accounts) =>
    accounts.some(({ primarySelectionRequired }) => primarySelectionRequired),
  )
  // Stays true until unmount once a choice was needed. When `mustChoose` goes from true to false,
  // the notice keeps its place and only gets the `settled` class; if no choice was ever needed, it
  // takes no place at all.
  const [hasAsked, setHasAsked] = useState(mustChoose)
  // Set during render, so React renders again before the children are drawn without the notice.
  // The check of `hasAsked` is what ends the repetition.
  if (mustChoose && !hasAsked) setHasAsked(true)
  return (
    <>
      {hasAsked && (
        // Without its place, the switches below would move under the next press.
        <Notice className={mustChoose ? undefined : styles.settled}>
          Choose a Primary account.
        </Notice>
      )}
      {mailboxes.map((accounts) => (
        <AccountCard
          key={accounts[0].externalAccountId}
          accounts={accounts}
          entries={view.entries}
          settings={settings}
        />
      ))}
      {mailboxes.length === 0 && !settings.isChecking && (
        <p>No Google or Microsoft 365 account was found.</p>
      )}
      {providerIds.map((providerId) => {
        // `tools` holds the entries without an external account, for all shown providers together.
        // A provider with none gets no section, and so no empty heading.
        const own = tools.filter(({ runtimeProviderId }) => runtimeProviderId === providerId)
        const title = `${providerDisplayName(providerId)} tools`
        return (
          own.length > 0 && (
            <section key={providerId} className={styles.tools} aria-label={title}>
              <h3 className={settingsStyles.heading}>{title}</h3>
              {own.map((entry) => (
                <ToolCard key={entry.connectorId} entry={entry} settings={settings} />
              ))}
            </section>
          )
        )
      })}
    </>
  )
}
