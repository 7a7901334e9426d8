/*
 * Checks that the user's choices about accounts outlast changes in what is known of them:
 * addresses that are found or lost, other sign-ins, and accounts that split. Each test opens its
 * own ExternalAccounts over settings kept in memory, and describes the connected world as a small
 * map of routes, which listOf turns into a full status list. Every look through find or readable
 * runs the real catalog, which also saves what it learned. The order of the calls is therefore
 * part of each test: an early look is what makes a later one a change.
 */
import { expect, test } from 'vitest'
import type {
  ConnectorOperation,
  ConnectorStatusListEntry,
} from '../../../shared/records/connectors.ts'
import { defaultExternalAccountPreferences } from '../../../shared/records/externalAccounts.ts'
import { classifyTool } from '../classifyTool.ts'
import {
  connectorAccountId,
  connectorDisplayName,
  hashAccountAddress,
  resourceOfConnector,
} from '../connectorIds.ts'
import { decideAccess, ExternalAccounts } from './ExternalAccounts.ts'

const ada = 'ada@example.com'
const ben = 'ben@example.com'

type Routes = Record<string, string | null>

/** `{ 'openai:gmail': 'ada@example.com' }`: who is signed in to each connector, as far as it is known. */
function listOf(routes: Routes) {
  // All connectors come out connected, enabled and readable, so that a test differs from another
  // by addresses and choices alone.
  const entries = Object.entries(routes).map(([key, address]): ConnectorStatusListEntry => {
    const [runtimeProviderId, connectorId] = key.split(':') as [string, string]
    return {
      connectorId,
      runtimeProviderId,
      kind: 'connector',
      accountAddress: address,
      displayName: connectorDisplayName(connectorId),
      runtimeDisplayName: null,
      sourceDisplayName: null,
      connectionState: 'connected',
      connectionCheckedAt: null,
      enabled: true,
      readEnabled: true,
      writeEnabled: true,
      nativeIntegration: true,
      discoveredToolCount: 1,
      availableInSession: true,
      lastSuccessfullyUsedAt: null,
      externalAccountId: connectorAccountId(connectorId, runtimeProviderId),
      resource: resourceOfConnector(connectorId),
      identityRevisionHash: address && hashAccountAddress(address),
    }
  })
  // The accounts start out empty because catalog puts its own in their place.
  return { checkedAt: '2030-05-01T08:00:00Z', entries, accounts: [] }
}

function openAccounts() {
  let stored = defaultExternalAccountPreferences('workspace')
  const settings = {
    // Copies go out and come in, as with a real store. A change that was made to a loaded object
    // but never saved would otherwise go unnoticed here.
    externalAccountPreferences: async () => structuredClone(stored),
    async saveExternalAccountPreferences(preferences: typeof stored) {
      stored = structuredClone(preferences)
    },
  }
  const accounts = new ExternalAccounts({ workspaceId: 'workspace', settings })
  // Gives the account that holds a connector, not the connector itself: with one address behind
  // both, 'openai:gmail' and 'openai:google-calendar' can lead to the same account. A key that
  // isn't in the routes gives undefined, despite the assertion.
  const find = async (routes: Routes, key: string) => {
    const { accounts: found } = await accounts.catalog(listOf(routes))
    return found.find(({ runtimeProviderId, resources }) =>
      resources.some(({ connectorId }) => `${runtimeProviderId}:${connectorId}` === key),
    )!
  }
  return {
    find,
    /** The connectors that work may read. */
    async readable(routes: Routes) {
      const { accounts: found } = await accounts.catalog(listOf(routes))
      return found
        .filter(({ included }) => included)
        .flatMap(({ runtimeProviderId, resources }) =>
          resources.map(({ connectorId }) => `${runtimeProviderId}:${connectorId}`),
        )
        .sort()
    },
    // The id is looked up under the same routes as the change, since the account of a connector
    // can get another id when it splits.
    async update(routes: Routes, key: string, change: object) {
      const { externalAccountId } = await find(routes, key)
      return accounts.updatePreference(listOf(routes), { externalAccountId, ...change })
    },
    async select(routes: Routes, ...keys: string[]) {
      const ids = await Promise.all(keys.map((key) => find(routes, key)))
      const selected = ids.map(({ externalAccountId }) => externalAccountId)
      return accounts.selectAccounts(listOf(routes), selected)
    },
  }
}

// In each case the account of the first connector in before is excluded, and nothing of after may
// be readable. The second case shows why choices move to the mailbox: Gmail is excluded through
// one provider while its address is unknown. Once it proves to be Ada's, her mailbox is out
// through the other provider, too.
test.each<{ name: string; before: Routes; after: Routes }>([
  {
    name: 'its address can’t be found any more',
    before: { 'openai:gmail': ada },
    after: { 'openai:gmail': null },
  },
  {
    name: 'its address becomes known',
    before: { 'anthropic:gmail': null },
    after: { 'anthropic:gmail': ada, 'openai:gmail': ada },
  },
  {
    name: 'somebody else signs in there',
    before: { 'anthropic:gmail': ada },
    after: { 'anthropic:gmail': ben },
  },
  {
    name: 'it turns out to be two accounts',
    before: { 'anthropic:gmail': null, 'anthropic:google-calendar': null },
    after: { 'anthropic:gmail': ada, 'anthropic:google-calendar': ben },
  },
  {
    name: 'one of its connectors moves to another account, and back',
    before: { 'anthropic:gmail': ada, 'anthropic:google-calendar': ada },
    after: { 'anthropic:gmail': ada, 'anthropic:google-calendar': ben },
  },
  {
    name: 'the other AI reaches it, too',
    before: { 'anthropic:gmail': ada },
    after: { 'openai:gmail': ada },
  },
])('an excluded account stays excluded when $name', async ({ before, after }) => {
  const { readable, update } = openAccounts()
  await update(before, Object.keys(before)[0]!, { included: false })
  expect(await readable(before)).toEqual([])
  expect(await readable(after)).toEqual([])
  // Going back matters as well: what was learned from the second list must not let the account in
  // again.
  expect(await readable(before)).toEqual([])
})

test('the accounts chosen at the setup stay in, and no others come in by themselves', async () => {
  const { readable, select } = openAccounts()
  const routes = { 'openai:gmail': ada, 'openai:google-calendar': ben, 'openai:google-drive': null }
  // Ben's calendar has a known address, so it is excluded by name. The drive has none, so it
  // merely stays out as a new account and can still turn out to be Ada's.
  await select(routes, 'openai:gmail')
  expect(await readable(routes)).toEqual(['openai:gmail'])
  // The address of the drive is found later, that of the mailbox is lost for a while.
  expect(await readable({ ...routes, 'openai:google-drive': ada })).toEqual([
    'openai:gmail',
    'openai:google-drive',
  ])
  // The account remembers from the earlier looks that Ada's mailbox was behind it, and finds her
  // choice by that.
  expect(await readable({ 'openai:gmail': null })).toEqual(['openai:gmail'])
  // Ben's exclusion came from his calendar at one provider, yet it holds for his mail at the
  // other, because it lies with his mailbox.
  expect(await readable({ 'anthropic:gmail': ben })).toEqual([])
})

test('changes wait until the user has confirmed another account, reads go on', async () => {
  const { find, update } = openAccounts()
  // Each decision is made with Ben signed in; what differs is the tool and what the user has
  // confirmed by then.
  const decide = async (tool: string) => {
    const account = await find({ 'anthropic:gmail': ben }, 'anthropic:gmail')
    const operation = classifyTool('anthropic', `mcp__claude_ai_Gmail__${tool}`)
    return decideAccess([account], operation as ConnectorOperation)
  }
  // This look has to come first: it notes Ada's mailbox as the confirmed one. Without it Ben would
  // be the first to be known, and nothing would have changed.
  await find({ 'anthropic:gmail': ada }, 'anthropic:gmail')
  expect(await decide('search_threads')).toMatchObject({ allowed: true })
  expect(await decide('create_draft')).toMatchObject({ rule: 'account-identity-changed' })
  // Stores the hash of Ben's address in place of Ada's, so the two agree again and drafts are let
  // through.
  await update({ 'anthropic:gmail': ben }, 'anthropic:gmail', { confirmIdentity: true })
  expect(await decide('create_draft')).toMatchObject({ allowed: true })
})

test('a connector that moves to another account has changed, the others have not', async () => {
  const { find } = openAccounts()
  const routes = { 'openai:gmail': ada, 'openai:google-calendar': ada }
  // Notes Ada for both connectors while they are still one account. After the split each part is
  // compared with her: Gmail now has Ben and differs, the calendar doesn't.
  await find(routes, 'openai:gmail')
  const moved = { ...routes, 'openai:gmail': ben }
  expect(await find(moved, 'openai:gmail')).toMatchObject({ identityState: 'changed' })
  expect(await find(moved, 'openai:google-calendar')).toMatchObject({ identityState: 'verified' })
})

test('one of several accounts is the first one, and the last that is left becomes it', async () => {
  const { find, update } = openAccounts()
  const routes = { 'anthropic:gmail': ada, 'anthropic:microsoft-mail': ben }
  // Gives one word for each account, in the order of the routes. An excluded account is neither
  // first nor second and needs no choice, so it ends as the plain false of its secondary flag.
  const standing = async () =>
    Promise.all(
      Object.keys(routes).map(async (key) => {
        const account = await find(routes, key)
        return account.primarySelectionRequired
          ? 'to choose'
          : account.primary
            ? 'first'
            : account.secondary && 'second'
      }),
    )
  // Two mailboxes are included and none was chosen, so both ask for a choice.
  expect(await standing()).toEqual(['to choose', 'to choose'])
  await update(routes, 'anthropic:gmail', { makePrimary: true })
  expect(await standing()).toEqual(['first', 'second'])
  // Excluding the first one clears that place, and Ben's, as the single mailbox left, moves up and
  // is saved there.
  await update(routes, 'anthropic:gmail', { included: false })
  expect(await standing()).toEqual([false, 'first'])
  await expect(update(routes, 'anthropic:gmail', { makePrimary: true })).rejects.toThrow(
    'An excluded account cannot be Primary',
  )
  // Coming back doesn't restore the old place: Ada's mailbox is now the second one.
  await update(routes, 'anthropic:gmail', { included: true })
  expect(await standing()).toEqual(['second', 'first'])
})
