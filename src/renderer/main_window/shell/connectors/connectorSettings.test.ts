/*
 * Checks the pure rules behind the connector settings: how accounts are grouped, how a press
 * changes the switches, and which label a resource gets. Nothing is rendered and no bridge is
 * called. The cases vary one connected, readable Gmail account, so each names only what differs
 * from it.
 */
import { expect, test } from 'vitest'
import type { ExternalAccount } from '../../../../shared/records/externalAccounts.ts'
import { accountResourceStatus } from './accountResourceStatus.ts'
import { changeSwitches, groupByMailbox } from './connectorSettingsView.ts'

type Route = ExternalAccount['resources'][number]

/**
 * `route` changes the one Gmail resource, while `change` is spread last over the whole account. A
 * `resources` in `change` therefore replaces the list, and `route` is lost.
 */
function makeAccount(change: Partial<ExternalAccount> = {}, route: Partial<Route> = {}) {
  const state = {
    connectionState: 'connected',
    availableInSession: true,
    lastSuccessfullyUsedAt: null,
  } as const
  const account: ExternalAccount = {
    schemaVersion: 1,
    externalAccountId: 'account',
    runtimeProviderId: 'anthropic',
    providerFamily: 'google-workspace',
    displayName: 'Google Workspace',
    identityState: 'verified',
    accountAddress: 'ada@example.com',
    identityRevisionHash: null,
    included: true,
    role: 'work',
    primary: true,
    secondary: false,
    primarySelectionRequired: false,
    ...state,
    resources: [
      {
        connectorId: 'gmail',
        resource: 'mail',
        displayName: 'Gmail',
        enabled: true,
        readEnabled: true,
        writeEnabled: false,
        ...state,
        ...route,
      },
    ],
    ...change,
  }
  return account
}

// "Ada@" and "ada@" give the same key in lower case. The unverified account has the same address
// but is keyed by its id, "c", and stands alone. Groups keep the order in which their first
// account came.
test('accounts of one mailbox stand together once it is sure whose they are', () => {
  const claude = makeAccount()
  const chatGpt = makeAccount({ externalAccountId: 'b', accountAddress: 'Ada@example.com' })
  const unsure = makeAccount({ externalAccountId: 'c', identityState: 'unverified' })
  expect(groupByMailbox([claude, unsure, chatGpt])).toEqual([[claude, chatGpt], [unsure]])
})

// Only the fields in `expected` are compared. The first case shows that enabling an idle connector
// also turns on reading.
test.each<{ change: object; expected: object }>([
  { change: { enabled: true }, expected: { enabled: true, readEnabled: true } },
  { change: { enabled: false }, expected: { enabled: false, readEnabled: false } },
  { change: { writeEnabled: true }, expected: { writeEnabled: true } },
])('the switches of a connector go together: $change', ({ change, expected }) => {
  // Starts from the opposite of the change: off when it enables, otherwise on, so that each press
  // really alters something.
  const enabled = !('enabled' in change && change.enabled)
  const entry = { connectorId: 'gmail', enabled, readEnabled: enabled, writeEnabled: false }
  expect(changeSwitches(entry, change)).toMatchObject(expected)
})

/**
 * Still enabled, but with no readable route, which is what "Access off" means.
 */
const off = makeAccount({}, { readEnabled: false })
test.each<{ accounts: ExternalAccount[]; label: string }>([
  { accounts: [makeAccount()], label: 'Connected' },
  { accounts: [makeAccount({ included: false })], label: 'Not selected' },
  { accounts: [makeAccount({ resources: [] })], label: 'Not connected' },
  { accounts: [makeAccount({ identityState: 'changed' })], label: 'Review account' },
  { accounts: [makeAccount({}, { connectionState: 'unavailable' })], label: 'Unavailable' },
  { accounts: [off], label: 'Access off' },
  { accounts: [makeAccount(), off], label: 'Check connections' },
])('the mail of an account is "$label"', ({ accounts, label }) => {
  expect(accountResourceStatus(accounts, 'mail').label).toBe(label)
})
