/*
 * Checks which accounts, tools and addresses `SourceAccess` gives out for a provider, against a
 * catalog held in memory. `openAccess` builds that catalog from the accounts of a test, and its
 * answers ignore provider, inclusion and scope, so the choice by these is made by `SourceAccess`
 * itself. The mailbox tests vary the write switch, the seen tools, the provider and the address,
 * and the calendar test compares an account whose identity is sure with one that has changed.
 */
import { expect, test } from 'vitest'
import {
  type GivenAccount,
  listAccounts,
  makeAccount,
} from '../../../test/support/connectedAccounts.ts'
import type { ExternalAccount } from '../../shared/records/externalAccounts.ts'
import { SourceAccess } from './SourceAccess.ts'
import type { SourceCatalog } from './sourcePorts.ts'

const createDraft = 'mcp__claude_ai_Gmail__create_draft'

function openAccess(accounts: ExternalAccount[], seenTools: string[] = []) {
  const list = listAccounts(accounts)
  const catalog: SourceCatalog = {
    buildConnectorAccountCatalog: async () => list,
    // Gives the connector ids back in readable form, so that a test sees which ones were asked for
    // and in what order.
    allowedToolsForConnectors: async (ids) => ids.map((id) => `${id} tools`),
    // Excluded accounts and those of other providers are returned too; `SourceAccess` has to drop
    // them.
    runtimeContext: async () =>
      accounts.map(({ externalAccountId, providerFamily, role, primary }) => ({
        externalAccountId,
        providerFamily,
        role,
        primary,
        resources: ['mail' as const],
      })),
    // The one status belongs to Gmail at `anthropic`, so tools seen there must not count for
    // another connector or provider.
    listStatuses: async () => [
      {
        connectorId: 'gmail',
        displayName: 'Gmail',
        runtimeProviderId: 'anthropic',
        runtimeDisplayName: 'Claude',
        sourceDisplayName: 'Claude',
        detectedByRuntime: true,
        connectionState: 'connected',
        connectionCheckedAt: null,
        connectionDetail: null,
        availableInSession: true,
        lastObservedAt: null,
        lastSuccessfullyUsedAt: null,
        capabilities: [
          {
            capability: 'email.draft.create',
            availableInSession: true,
            observedToolNames: seenTools,
            observedInputFields: [],
            lastObservedAt: null,
            lastSuccessfullyUsedAt: null,
          },
        ],
      },
    ],
    async refreshConnectorInventory() {},
    isDiscovering: () => false,
  }
  return new SourceAccess(catalog)
}

test('work gets the included accounts of its provider, or the first of them alone', async () => {
  const access = openAccess([
    makeAccount('one'),
    makeAccount('two', { primary: true, connectorId: 'google-calendar' }),
    makeAccount('excluded', { included: false }),
    makeAccount('other', { runtimeProviderId: 'openai', connectorId: 'google-drive' }),
  ])
  // Tools and account ids are compared together, as both must follow from the same choice of
  // accounts.
  const resolve = async (scope?: 'primary') => {
    const resolved = await access.resolveAllowedConnectorAccess({ providerId: 'anthropic', scope })
    const ids = resolved.externalAccounts.map(({ externalAccountId }) => externalAccountId)
    return [resolved.allowedConnectorTools, ids]
  }
  expect(await resolve()).toEqual([
    ['gmail tools', 'google-calendar tools'],
    ['one', 'two'],
  ])
  // `two` is the primary account, so the Gmail tools of `one` go as well.
  expect(await resolve('primary')).toEqual([['google-calendar tools'], ['two']])
})

test.each<{ name: string; account: GivenAccount; tools?: string[]; saves: boolean | undefined }>([
  { name: 'with its switch and its tool', account: { writes: true }, saves: true },
  { name: 'without the switch', account: {}, saves: false },
  { name: 'without the tool', account: { writes: true }, tools: [], saves: false },
  {
    name: 'through ChatGPT',
    account: { writes: true, runtimeProviderId: 'openai' },
    tools: [],
    saves: true,
  },
  {
    name: 'in Outlook',
    account: { writes: true, connectorId: 'microsoft-mail' },
    saves: false,
  },
  { name: 'unless it is unknown whose it is', account: { accountAddress: null }, saves: undefined },
])('a mailbox saves drafts $name: $saves', async ({ account, tools = [createDraft], saves }) => {
  // A row without `tools` has seen the tool that creates drafts. With a null address the mailbox
  // isn't listed, hence `undefined` rather than false.
  const { runtimeProviderId = 'anthropic' } = account
  const access = openAccess([makeAccount('box', account)], tools)
  const { accounts } = await access.listMailAccounts(runtimeProviderId)
  expect(accounts[0]?.canSaveDraft).toBe(saves)
})

test('whether mail can be read is said in one word', async () => {
  const stateOf = async (...accounts: ExternalAccount[]) =>
    (await openAccess(accounts).listMailAccounts('anthropic')).sourceState
  expect(await stateOf()).toBe('not-connected')
  // A calendar alone doesn't count as a connected mailbox.
  expect(await stateOf(makeAccount('a', { connectorId: 'google-calendar' }))).toBe('not-connected')
  expect(await stateOf(makeAccount('a', { included: false }))).toBe('not-selected')
  expect(await stateOf(makeAccount('a', { accountAddress: null }))).toBe('unavailable')
  expect(await stateOf(makeAccount('a'))).toBe('ready')
})

test('a calendar has an address only once it is sure whose it is', async () => {
  const calendar = (given: GivenAccount) =>
    makeAccount('a', { connectorId: 'google-calendar', ...given })
  const find = async (given: GivenAccount) =>
    (await openAccess([calendar(given)]).listCalendarAccounts('anthropic')).accounts
  const [sure] = await find({})
  const [changed] = await find({ identityState: 'changed', accountAddress: 'b@example.com' })
  expect([sure?.address, changed?.address]).toEqual(['a@example.com', null])
  // The key covers the address even while the address itself is withheld.
  expect(changed?.identityKey).not.toBe(sure?.identityKey)
})
