/*
 * Provides constant defaults for accounts, capabilities and connectors. Account ids are computed
 * with `providerScopeAccountId`, so they equal what other callers get for the same provider and
 * family.
 */
import type { ConnectorAuthority } from '../../records/actionPolicy.ts'
import { providerScopeAccountId } from './providerScopeAccountId.ts'

/** What every workspace lets the assistant do until the user changes it. */

export const DefaultAuthorizedAccounts: readonly string[] = [
  providerScopeAccountId('anthropic', 'google-workspace'),
  providerScopeAccountId('anthropic', 'microsoft-365'),
]

export const DefaultEnabledCapabilities: readonly string[] = [
  'account.identity.read',
  'email.metadata.read',
  'email.search',
  'email.read',
  'calendar.search',
  'files.read',
  'external.read',
]

/**
 * Mail and calendar connectors start out readable but not writable; only `visualize` may also
 * write.
 */
export const DefaultConnectorAuthorities: readonly Readonly<ConnectorAuthority>[] = [
  ...['gmail', 'google-calendar', 'microsoft-mail', 'microsoft-calendar'].map((connectorId) => ({
    connectorId,
    enabled: true,
    readEnabled: true,
    writeEnabled: false,
  })),
  { connectorId: 'visualize', enabled: true, readEnabled: true, writeEnabled: true },
]
