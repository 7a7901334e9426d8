/*
 * Makes external accounts with one connector each, and the list of connector states that belongs
 * to them. Accounts from `makeAccount` can be given to `listAccounts`, which repeats each
 * account's resources as entries of their own.
 */
import type { ConnectorStatusList } from '../../src/shared/records/connectors.ts'
import type { ExternalAccount } from '../../src/shared/records/externalAccounts.ts'

export interface GivenAccount extends Partial<ExternalAccount> {
  /**
   * These two describe the connector and are no fields of an account, so `makeAccount` takes them
   * out before it spreads the rest.
   */
  connectorId?: string
  writes?: boolean
}

/** An account with a single connector. */
export function makeAccount(
  id: string,
  { connectorId = 'gmail', writes = false, ...given }: GivenAccount = {},
) {
  const state = {
    connectionState: 'connected',
    availableInSession: true,
    lastSuccessfullyUsedAt: null,
  } as const
  // 'google-calendar' gives 'calendar'; an id without that word counts as mail.
  const resource = connectorId.includes('calendar') ? 'calendar' : 'mail'
  const switches = { enabled: true, readEnabled: true, writeEnabled: writes }
  // The given fields come last and change the account alone: a given `connectionState` leaves that
  // of its resource at 'connected', unless `resources` is given too.
  const account: ExternalAccount = {
    schemaVersion: 1,
    externalAccountId: id,
    runtimeProviderId: 'anthropic',
    providerFamily: 'google-workspace',
    displayName: 'Google Workspace',
    identityState: 'verified',
    accountAddress: `${id}@example.com`,
    identityRevisionHash: 'a'.repeat(64),
    included: true,
    role: 'work',
    primary: false,
    secondary: false,
    primarySelectionRequired: false,
    ...state,
    resources: [{ connectorId, resource, displayName: connectorId, ...switches, ...state }],
    ...given,
  }
  return account
}

/** As the settings show these accounts, each with its connector. */
export function listAccounts(accounts: ExternalAccount[]): ConnectorStatusList {
  // Each resource becomes one entry that points back by `externalAccountId`; an account without
  // resources is listed but has no entry.
  return {
    checkedAt: '2030-05-01T08:00:00Z',
    accounts,
    entries: accounts.flatMap(({ resources, runtimeProviderId, externalAccountId }) =>
      resources.map((resource) => ({
        ...resource,
        kind: 'connector' as const,
        runtimeProviderId,
        runtimeDisplayName: null,
        sourceDisplayName: null,
        connectionCheckedAt: null,
        nativeIntegration: true,
        discoveredToolCount: 0,
        externalAccountId,
      })),
    ),
  }
}
