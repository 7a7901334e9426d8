import type { ConnectorStatusList } from '../../shared/records/connectors.ts'
import type { ExternalAccount } from '../../shared/records/externalAccounts.ts'
import type { SourceAccess } from '../../shared/records/sources.ts'

type SourceResource = SourceAccess['resource']

const sourceConnectors: Record<SourceResource, SourceAccess['connectorId'][]> = {
  mail: ['gmail', 'microsoft-mail'],
  calendar: ['google-calendar', 'microsoft-calendar'],
}

interface UnknownAccounts {
  isNeeded: boolean
  /** Those that can tell whose accounts they are. */
  connectorIds: SourceAccess['connectorId'][]
}

/** Whether a source can't be read yet because nobody knows whose accounts lie behind it. */
export function findUnknownAccounts(
  { accounts, entries }: Pick<ConnectorStatusList, 'accounts' | 'entries'>,
  providerId: string,
  resource: SourceResource,
): UnknownAccounts {
  const ofSource = accounts.filter(
    ({ runtimeProviderId, resources }) =>
      runtimeProviderId === providerId && resources.some((route) => route.resource === resource),
  )
  const isUsable = (connectorId: string) =>
    entries.some(
      (entry) =>
        entry.connectorId === connectorId &&
        (entry.runtimeProviderId ?? providerId) === providerId &&
        entry.enabled &&
        entry.readEnabled &&
        entry.connectionState !== 'authentication-required' &&
        entry.connectionState !== 'unavailable',
    )
  const connectorIds = sourceConnectors[resource].filter((connectorId) => {
    const behind = ofSource.filter(({ resources }) =>
      resources.some((route) => route.connectorId === connectorId),
    )
    // An account that the user has left out may stay unknown.
    const isUnknown =
      !behind.length || behind.some((account) => account.included && !isKnown(account))
    return isUnknown && !behind.some(isKnown) && isUsable(connectorId)
  })
  // It stays unverified while another source of the same account doesn't say whose it is.
  const isIdentified = ofSource.some(({ accountAddress }) => accountAddress)
  return { isNeeded: connectorIds.length > 0 || !isIdentified, connectorIds }
}

function isKnown({ identityState, accountAddress }: ExternalAccount) {
  return identityState !== 'unverified' || accountAddress !== null
}
