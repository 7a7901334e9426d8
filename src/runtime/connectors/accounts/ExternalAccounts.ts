/*
 * Turns a list of connectors into the user's accounts, applies changes to the choices about them,
 * and decides from the result what work may touch. Each public method of the class goes through
 * #change, which loads the stored preferences, groups the connectors, lets AccountChoices catch up
 * with new addresses, makes the change, saves and describes the accounts. The functions below the
 * class hold no state: decideAccess and runAccounts work on accounts that were described before,
 * so they know nothing of later changes until a new list is made.
 */
import { compareTexts } from '../../../shared/compareTexts.ts'
import { latestTimestamp } from '../../../shared/errors/latestTimestamp.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { KeyedSerialQueue } from '../../../shared/KeyedSerialQueue.ts'
import type { ConnectorOperation, ConnectorStatusList } from '../../../shared/records/connectors.ts'
import type {
  ConnectionState,
  ExternalAccount,
  ExternalAccountPreferences,
  ExternalAccountPreferenceUpdate,
  ExternalAccountResource,
  RunExternalAccount,
} from '../../../shared/records/externalAccounts.ts'
import type { AccountDecision } from '../../policy/connectorPorts.ts'
import { accountFamilyOf } from '../connectorIds.ts'
import { AccountChoices } from './AccountChoices.ts'
import {
  type AccountRoute,
  groupAccountRoutes,
  type RoutedAccount,
  scopeOf,
} from './groupAccountRoutes.ts'

interface Needs {
  workspaceId: string
  /**
   * The preferences are read anew for each change and not kept here, so the store stays the one
   * place that holds them.
   */
  settings: {
    externalAccountPreferences(workspaceId: string): Promise<ExternalAccountPreferences>
    saveExternalAccountPreferences(preferences: ExternalAccountPreferences): Promise<void>
  }
}

/**
 * Accounts past the twentieth are cut off before anything looks at them: they aren't listed, and a
 * change to one ends as not found.
 */
const mostAccounts = 20

/** The user's accounts behind the connectors, and which of them work may use. */
export class ExternalAccounts {
  #needs: Needs
  #turns = new KeyedSerialQueue()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** The list with its accounts. */
  catalog(list: ConnectorStatusList) {
    // Even without a change by the user this can save, because an address that has become known
    // moves earlier choices to its mailbox.
    return this.#change(list, () => {})
  }

  /**
   * Fields that are left out keep their value. An error thrown on the way leaves the store as it
   * was, since saving comes after the change.
   */
  updatePreference(list: ConnectorStatusList, update: ExternalAccountPreferenceUpdate) {
    const { externalAccountId, included, role, makePrimary, confirmIdentity } = update
    return this.#change(list, (choices, accounts) => {
      const account = accounts.find((each) => each.externalAccountId === externalAccountId)
      if (!account) throw new ProductError('not-found', 'External account not found')
      // The new value counts before the old one. For an excluded account, makePrimary with
      // included: true passes, while makePrimary alone is refused.
      if (makePrimary && !(included ?? choices.isIncluded(account))) {
        throw new ProductError('validation-failed', 'An excluded account cannot be Primary')
      }
      if (confirmIdentity) choices.confirm(account)
      // Compared with undefined because false is a change, too.
      if (included !== undefined || role) choices.change(account, { included, role })
      if (makePrimary) choices.makePrimary(account)
      // Has to come last, as it counts the mailboxes that are included after the change. If one is
      // left, it becomes Primary.
      choices.settlePrimary(accounts)
    })
  }

  /** For a new workspace: it learns from these accounts and no others. */
  selectAccounts(list: ConnectorStatusList, selectedIds: readonly string[]) {
    return this.#change(list, (choices, accounts) => {
      const chosen = selectedIds.map((id) => {
        // The id may also be the scope of one of the routes, so a selection still finds its
        // account when the grouping has given that account another id.
        const account = accounts.find(
          ({ externalAccountId, routes }) =>
            externalAccountId === id || routes.some((route) => scopeOf(route) === id),
        )
        if (account) return account
        const message =
          'An account connection changed. Return to setup and refresh connections before starting.'
        // One id that can't be found stops the whole selection, so the workspace never starts with
        // a part of it.
        throw new ProductError('conflict', message)
      })
      choices.includeOnly(chosen, accounts)
      choices.settlePrimary(accounts)
    })
  }

  /** One change after the other, each from what the one before has saved. */
  #change(
    list: ConnectorStatusList,
    change: (choices: AccountChoices, accounts: RoutedAccount[]) => void,
  ) {
    // All calls share one key and so wait for each other. Side by side, two of them could load the
    // same preferences, and the later save would wipe out the earlier change.
    return this.#turns.run('', async (): Promise<ConnectorStatusList> => {
      const { settings, workspaceId } = this.#needs
      const stored = await settings.externalAccountPreferences(workspaceId)
      const accounts = groupAccountRoutes(list.entries).slice(0, mostAccounts)
      const choices = new AccountChoices(stored)
      // Before the change, so that it finds older choices under the mailbox, where it will look
      // for them.
      choices.identify(accounts)
      change(choices, accounts)
      const preferences = choices.toPreferences()
      // Most looks learn nothing new and need no write. The comparison holds because
      // AccountChoices replaces entries instead of altering them, which leaves the loaded
      // preferences as they were.
      if (JSON.stringify(preferences) !== JSON.stringify(stored)) {
        await settings.saveExternalAccountPreferences(preferences)
      }
      // Taken once, after the change and over all accounts: whether one is Primary depends on the
      // others.
      const inclusion = choices.inclusion(accounts)
      return {
        ...list,
        accounts: accounts.map((account) => describeAccount(account, choices, inclusion)),
      }
    })
  }
}

/** Whether work may use the account that a call goes to; null when none is known for it. */
export function decideAccess(
  accounts: readonly ExternalAccount[],
  { connectorId, runtimeProviderId, access }: ConnectorOperation,
): AccountDecision | null {
  // The same mailbox at another provider is another account here; the call goes through this
  // provider alone.
  const ofFamily = accounts.filter(
    (account) =>
      account.runtimeProviderId === runtimeProviderId &&
      account.providerFamily === accountFamilyOf(connectorId),
  )
  const ofConnector = ofFamily.filter(({ resources }) =>
    resources.some((resource) => resource.connectorId === connectorId),
  )
  // Files of Microsoft may belong to any of its accounts.
  const concerned = ofConnector.length > 0 ? ofConnector : ofFamily
  // An excluded account goes before the others. If a file connector belongs to none of two
  // Microsoft accounts, and one of these is excluded, the call is refused, as it might reach that
  // one.
  const account = concerned.find(({ included }) => !included) ?? concerned[0]
  if (!account) return null
  const { externalAccountId, identityRevisionHash, providerFamily, role } = account
  const context = { externalAccountId, identityRevisionHash, providerFamily, role }
  if (!account.included) return { allowed: false, account: context, rule: 'account-excluded' }
  // After a change of mailbox reads go on, but nothing is altered there until the user has
  // confirmed it.
  return account.identityState === 'changed' && access === 'mutation'
    ? { allowed: false, account: context, rule: 'account-identity-changed' }
    : { allowed: true, account: context }
}

/** The accounts that a run is told of, with what it may read there. */
export function runAccounts(accounts: readonly ExternalAccount[]) {
  return accounts.flatMap((account): RunExternalAccount[] => {
    const { externalAccountId, providerFamily, role, primary } = account
    const readable = account.resources.filter(({ enabled, readEnabled }) => enabled && readEnabled)
    // Several connectors can offer the same resource; a run is told of it once.
    const resources = [...new Set(readable.map(({ resource }) => resource))]
    // An account with nothing to read would tell the run of something that it can't use.
    if (!account.included || resources.length === 0) return []
    return [{ externalAccountId, providerFamily, role, primary, resources }]
  })
}

function describeAccount(
  account: RoutedAccount,
  choices: AccountChoices,
  { count, primary: first }: ReturnType<AccountChoices['inclusion']>,
): ExternalAccount {
  const { externalAccountId, runtimeProviderId, providerFamily, routes } = account
  const { accountAddress, identityRevisionHash } = account
  const included = choices.isIncluded(account)
  // Compared by mailbox, so Gmail at two providers with one address is Primary in both places.
  const primary = included && first === choices.keyOf(account)
  const connectionState = connectionStateOf(routes)
  // With two mailboxes and no choice, first is undefined and both accounts ask for one. Once it is
  // made, one is primary and the other secondary. A single mailbox is primary without any choice.
  // A changed identity is tested before a verified one, since an account with a known address can
  // be both.
  return {
    schemaVersion: 1,
    externalAccountId,
    runtimeProviderId,
    providerFamily,
    displayName: providerFamily === 'google-workspace' ? 'Google Workspace' : 'Microsoft 365',
    identityState: choices.hasChanged(account)
      ? 'changed'
      : account.isVerified
        ? 'verified'
        : connectionState === 'unavailable'
          ? 'unavailable'
          : 'unverified',
    accountAddress,
    identityRevisionHash,
    included,
    primary,
    connectionState,
    role: choices.roleOf(account),
    secondary: included && first !== undefined && !primary,
    primarySelectionRequired: included && first === undefined && count > 1,
    availableInSession: routes.some(({ availableInSession }) => availableInSession),
    lastSuccessfullyUsedAt:
      latestTimestamp(...routes.map(({ lastSuccessfullyUsedAt }) => lastSuccessfullyUsedAt)) ??
      null,
    resources: routes
      .map(describeResource)
      .sort((a, b) => compareTexts(a.displayName, b.displayName)),
  }
}

/**
 * Fields are copied by name, so that whatever else a route carries, such as its externalAccountId,
 * stays out of the resource.
 */
function describeResource(route: AccountRoute): ExternalAccountResource {
  const { connectorId, resource, displayName, enabled, readEnabled, writeEnabled } = route
  const { connectionState, availableInSession, lastSuccessfullyUsedAt } = route
  return {
    connectorId,
    resource,
    displayName,
    enabled,
    readEnabled,
    writeEnabled,
    connectionState,
    availableInSession,
    lastSuccessfullyUsedAt,
  }
}

/**
 * The best news wins: one connected route makes the account connected, even if another needs a new
 * sign-in. Unavailable takes all of them: ['unavailable', 'unknown'] gives 'unknown'.
 */
function connectionStateOf(routes: AccountRoute[]): ConnectionState {
  const states = routes.map(({ connectionState }) => connectionState)
  if (states.includes('connected')) return 'connected'
  if (states.includes('authentication-required')) return 'authentication-required'
  return states.every((state) => state === 'unavailable') ? 'unavailable' : 'unknown'
}
