import { providerScopeAccountId } from '../../shared/node/identity/providerScopeAccountId.ts'
import type {
  AccountProviderFamily,
  AccountResource,
} from '../../shared/records/externalAccounts.ts'

/** The accounts behind connectors: one account of a family serves several of them. */
const accountConnectors: Record<string, [AccountProviderFamily, AccountResource]> = {
  gmail: ['google-workspace', 'mail'],
  'google-calendar': ['google-workspace', 'calendar'],
  'google-drive': ['google-workspace', 'files'],
  'microsoft-mail': ['microsoft-365', 'mail'],
  'microsoft-calendar': ['microsoft-365', 'calendar'],
  'microsoft-365': ['microsoft-365', 'files'],
}

export function accountFamilyOf(connectorId: string) {
  return accountConnectors[connectorId]?.[0]
}

export function resourceOfConnector(connectorId: string) {
  return accountConnectors[connectorId]?.[1]
}

/** Nothing for connectors without an account of their own. */
export function connectorAccountId(connectorId: string, providerId = 'anthropic') {
  const family = accountFamilyOf(connectorId)
  return family && providerScopeAccountId(providerId, family)
}
