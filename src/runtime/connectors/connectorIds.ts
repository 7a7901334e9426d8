import { providerScopeAccountId } from '../../shared/node/accounts/providerScopeAccountId.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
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

/** For a connector that its AI provider names on its own. */
export function connectorScopeAccountId(providerId: string, family: string, connectorId: string) {
  return `account-${shortDigest(providerId, family, connectorId, 'connector-scope')}`
}

const mailboxPrefix = 'account-settings-'

/** Under which the user's choices about a mailbox are kept, whoever reaches it. */
export function accountSettingsId(family: string, address: string) {
  return `${mailboxPrefix}${shortDigest(family, normalAddress(address))}`
}

export function isMailbox(id: string) {
  return id.startsWith(mailboxPrefix)
}

/** Changes with the account behind a connector. */
export function hashAccountAddress(address: string) {
  return sha256Hex(normalAddress(address))
}

export function isToolConnector(connectorId: string) {
  return connectorId === 'visualize' || connectorId === 'browser-research'
}

const displayNames: Record<string, string> = {
  'microsoft-mail': 'Outlook Mail',
  'microsoft-calendar': 'Microsoft Calendar',
  'browser-research': 'Browser research',
}

export function connectorDisplayName(connectorId: string): string {
  // A server of the user's own, which may be named like a mailbox, and often says itself what it is.
  const [, ownServer] = /^(?:mcp-)+(.+)$/.exec(connectorId) ?? []
  if (ownServer) return `${connectorDisplayName(ownServer.slice(0, 100))} (MCP server)`
  const words = connectorId.split('-').map((word) => word.charAt(0).toUpperCase() + word.slice(1))
  return displayNames[connectorId] ?? words.join(' ').slice(0, 120)
}

function normalAddress(address: string) {
  return address.trim().toLowerCase()
}

function shortDigest(...parts: string[]) {
  return sha256Hex(parts.join('\0')).slice(0, 32)
}
