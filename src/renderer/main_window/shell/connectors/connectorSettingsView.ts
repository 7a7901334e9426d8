import type {
  ConnectorStatusList,
  ConnectorStatusListEntry,
} from '../../../../shared/records/connectors.ts'
import type { ExternalAccount } from '../../../../shared/records/externalAccounts.ts'

/** What the settings show of the connectors: those of the AIs that the workspace works with. */
export function connectorSettingsView(list: ConnectorStatusList) {
  const providerIds = list.settingsProviderIds ?? []
  const isShown = ({ runtimeProviderId }: { runtimeProviderId: string | null }) =>
    runtimeProviderId !== null && providerIds.includes(runtimeProviderId)
  const entries = list.entries.filter(isShown)
  const accounts = providerIds.flatMap((id) =>
    list.accounts.filter(({ runtimeProviderId }) => runtimeProviderId === id),
  )
  return {
    providerIds,
    entries,
    mailboxes: groupByMailbox(accounts),
    tools: entries.filter(({ externalAccountId }) => !externalAccountId),
    enabledCount: entries.filter(({ enabled }) => enabled).length,
  }
}

/** Several AIs may reach the same one. */
export function groupByMailbox(accounts: readonly ExternalAccount[]) {
  const groups = new Map<string, [ExternalAccount, ...ExternalAccount[]]>()
  for (const account of accounts) {
    const { providerFamily, identityState, accountAddress, externalAccountId } = account
    const isSure = identityState === 'verified' && accountAddress
    const key = isSure
      ? `${providerFamily}:${accountAddress.trim().toLowerCase()}`
      : externalAccountId
    const group = groups.get(key)
    if (group) group.push(account)
    else groups.set(key, [account])
  }
  return [...groups.values()]
}

/** What a press on one of a connector's switches makes of all three. */
export function changeSwitches(
  { connectorId, enabled, readEnabled, writeEnabled }: Switches & { connectorId: string },
  change: Partial<Switches>,
) {
  const next = { enabled, readEnabled, writeEnabled, ...change }
  if (!next.enabled) return { connectorId, enabled: false, readEnabled: false, writeEnabled: false }
  // Switched on alone, a connector would still do nothing.
  const isIdle = change.enabled && !next.readEnabled && !next.writeEnabled
  return { connectorId, ...next, ...(isIdle && { readEnabled: true }) }
}

export type Switches = Pick<ConnectorStatusListEntry, 'enabled' | 'readEnabled' | 'writeEnabled'>
