import type { ConnectorStatusList } from '../records/connectors.ts'
import type { MailSourceState } from '../records/emailTriage.ts'

export function isMailConnector(connectorId: string): connectorId is 'gmail' | 'microsoft-mail' {
  return connectorId === 'gmail' || connectorId === 'microsoft-mail'
}

/** Whether mail can be read through the provider whose connectors and accounts are listed. */
export function mailSourceState(
  { entries, accounts }: Pick<ConnectorStatusList, 'entries' | 'accounts'>,
  isDiscovering: boolean,
): MailSourceState {
  const isReadable = (route: { connectorId: string; enabled: boolean; readEnabled: boolean }) =>
    isMailConnector(route.connectorId) && route.enabled && route.readEnabled
  if (!entries.some(({ connectorId }) => isMailConnector(connectorId))) {
    return isDiscovering ? 'checking' : 'not-connected'
  }
  if (!entries.some(isReadable)) return 'read-disabled'

  const readable = accounts.filter(({ resources }) => resources.some(isReadable))
  const included = readable.filter((account) => account.included)
  if (readable.length > 0 && included.length === 0) return 'not-selected'
  if (isDiscovering) return 'checking'
  const isConnected = included.every(
    ({ accountAddress, resources }) =>
      accountAddress !== null &&
      resources.filter(isReadable).every(({ connectionState }) => connectionState === 'connected'),
  )
  return included.length > 0 && isConnected ? 'ready' : 'unavailable'
}
