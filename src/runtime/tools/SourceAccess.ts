/*
 * Decides which external accounts and connector tools a piece of work gets, and describes
 * mailboxes and calendars for it. Where one provider matters, `#list` cuts the catalog's list down
 * to it, and the user's switches narrow it further. `#accessOf` turns the same list into tool
 * names and run accounts, so the accounts described and the tools granted come from one state of
 * the catalog. The class holds nothing but the catalog and asks it again on each call.
 */
import { isMailConnector, mailSourceState } from '../../shared/mail/mailSourceState.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { type CalendarAccount, calendarConnectorIdSchema } from '../../shared/records/calendar.ts'
import type { ConnectorStatusEntry, ConnectorStatusList } from '../../shared/records/connectors.ts'
import type { MailAccount } from '../../shared/records/emailTriage.ts'
import type {
  ExternalAccount,
  ExternalAccountResource,
  RunExternalAccount,
} from '../../shared/records/externalAccounts.ts'
import type { CatalogOptions, SourceCatalog } from './sourcePorts.ts'

interface Scope extends CatalogOptions {
  providerId: string
  /** Only the account that the user has made the first one. */
  scope?: 'all-authorized' | 'primary'
  /** Also connectors that have no account, such as the browser. */
  includeUnaccounted?: boolean
}

/** What a run request says of the user's sources. */
interface RunAccess {
  allowedConnectorTools: string[]
  externalAccounts: RunExternalAccount[]
}

/** By which tools an account's drafts are saved. */
interface DraftTools {
  create: string
  update: string | null
}

const createDraft = 'mcp__claude_ai_Gmail__create_draft'
const updateDraft = 'mcp__claude_ai_Gmail__update_draft'

/** Which of the user's accounts work may use, and by which tools. */
export class SourceAccess {
  #catalog: SourceCatalog

  constructor(catalog: SourceCatalog) {
    this.#catalog = catalog
  }

  async resolveAllowedConnectorAccess(options: Scope): Promise<RunAccess> {
    const list = await this.#list(options)
    return this.#accessOf(list, options)
  }

  async listCalendarAccounts(providerId: string) {
    const options = { providerId, localOnly: true }
    const list = await this.#list(options)
    const signedOutIds: string[] = []
    // A connector that the schema refuses is left out. A signed-out calendar stays in the list and
    // is named in `signedOutIds` as well.
    const accounts = readableResources(list).flatMap(([account, resource]) => {
      const connector = calendarConnectorIdSchema.safeParse(resource.connectorId).data
      if (!connector) return []
      if (isSignedOut(resource)) signedOutIds.push(account.externalAccountId)
      return [calendarAccount(account, connector)]
    })
    // `options` sets no scope, so the access covers the provider's included accounts in general,
    // not just the calendars above.
    return { accounts, signedOutIds, ...(await this.#accessOf(list, options)) }
  }

  /** The accounts whose calendars some AI may read. */
  async readableCalendarIds() {
    // Asks the catalog directly, since `#list` would keep a single provider.
    const list = await this.#catalog.buildConnectorAccountCatalog({ localOnly: true })
    const calendars = readableResources(list).filter(([, { resource }]) => resource === 'calendar')
    return new Set(calendars.map(([{ externalAccountId }]) => externalAccountId))
  }

  async listMailAccounts(providerId: string) {
    const options = { providerId, localOnly: true }
    const list = await this.#list(options)
    const statuses = await this.#catalog.listStatuses(undefined, list)
    const accounts: MailAccount[] = []
    const draftTools: Record<string, DraftTools> = {}
    const signedOutIds: string[] = []
    for (const [account, resource] of readableResources(list)) {
      const { externalAccountId: accountId, accountAddress: address } = account
      const { connectorId: provider, writeEnabled } = resource
      // A mailbox whose address is unknown is left out, so it gets no draft tools and isn't
      // reported as signed out either.
      if (!isMailConnector(provider) || !address) continue
      if (isSignedOut(resource)) signedOutIds.push(accountId)
      const seen = toolsSeen(statuses, providerId, provider)
      // The switch belongs to the account's resource, but tools are seen per connector, so two
      // Gmail accounts share them and may still differ in `writeEnabled`.
      const savesByAgent = writeEnabled && seen.has(createDraft)
      if (savesByAgent) {
        const update = seen.has(updateDraft) ? updateDraft : null
        draftTools[accountId] = { create: createDraft, update }
      }
      // Gmail at `openai` needs no observed tool. It can get `canSaveDraft` without an entry in
      // `draftTools`, so whoever uses the result must not expect one to imply the other.
      const savesDirectly = writeEnabled && providerId === 'openai' && provider === 'gmail'
      accounts.push({ accountId, address, provider, canSaveDraft: savesByAgent || savesDirectly })
    }
    return {
      accounts,
      draftTools,
      /** The accounts whose mailbox was last seen to ask for a new sign-in. */
      signedOutIds,
      sourceState: mailSourceState(list, this.#catalog.isDiscovering(providerId, list)),
      ...(await this.#accessOf(list, options)),
    }
  }

  /** For routines that look at pages: they never do more there, whatever conversations may do. */
  browserResearchTools(providerId: string) {
    const options = { providerId, localOnly: true, readOnly: true }
    return this.#catalog.allowedToolsForConnectors(['browser-research'], options)
  }

  /** The accounts from which a new workspace can learn. */
  async listSetupMailCalendarAccounts(
    providerId: string,
    { refreshIdentities = false } = {},
  ): Promise<ExternalAccount[]> {
    // The refresh must be finished before the list is built, or the filter below would judge old
    // identities.
    if (refreshIdentities) {
      await this.#catalog.refreshConnectorInventory({ force: true, providerId })
    }
    const { accounts } = await this.#list({ providerId, refresh: refreshIdentities })
    // Stricter than `readableResources`: the identity must be verified and have an address, and
    // one mail or calendar resource must meet all the conditions by itself. An enabled one that
    // can't be read doesn't make up for a readable one that is disabled.
    return accounts.filter(
      ({ included, identityState, accountAddress, resources }) =>
        included &&
        identityState === 'verified' &&
        accountAddress !== null &&
        resources.some(
          ({ resource, enabled, readEnabled, connectionState, availableInSession }) =>
            (resource === 'mail' || resource === 'calendar') &&
            enabled &&
            readEnabled &&
            (connectionState === 'connected' || availableInSession),
        ),
    )
  }

  /** Nothing of one provider is of use to the other. */
  async #list(options: CatalogOptions & { providerId: string }) {
    const list = await this.#catalog.buildConnectorAccountCatalog(options)
    const isOfProvider = ({ runtimeProviderId }: { runtimeProviderId: string | null }) =>
      runtimeProviderId === options.providerId
    return {
      ...list,
      entries: list.entries.filter(isOfProvider),
      accounts: list.accounts.filter(isOfProvider),
    }
  }

  async #accessOf(
    list: ConnectorStatusList,
    { scope, includeUnaccounted, ...options }: Scope,
  ): Promise<RunAccess> {
    // With the accounts `one` and the primary `two`, the scope `primary` keeps `two`. If none is
    // primary, the result is empty and no other account steps in.
    const accounts = list.accounts.filter(
      ({ included, primary }) => included && (scope !== 'primary' || primary),
    )
    const routes = accounts.flatMap(({ resources }) => resources)
    const others = list.entries.filter(({ externalAccountId }) => !externalAccountId)
    // Connectors without an account can't pass the choice above, so they join when asked for. Both
    // kinds still need to be enabled.
    const connectorIds = [...routes, ...(includeUnaccounted ? others : [])]
      .filter(({ enabled }) => enabled)
      .map(({ connectorId }) => connectorId)
    // Two accounts with the same connector ask for its tools once. Neither question needs the
    // other's answer, so they run side by side on the same list.
    const [allowedConnectorTools, known] = await Promise.all([
      this.#catalog.allowedToolsForConnectors([...new Set(connectorIds)], options, list),
      this.#catalog.runtimeContext(list),
    ])
    const ids = new Set(accounts.map(({ externalAccountId }) => externalAccountId))
    const externalAccounts = known.filter(({ externalAccountId }) => ids.has(externalAccountId))
    return { allowedConnectorTools, externalAccounts }
  }
}

/**
 * Pairs each included account with each of its resources that is enabled and readable. An account
 * with both mail and calendar gives two pairs, one with neither switched on gives none.
 */
function readableResources({ accounts }: ConnectorStatusList) {
  return accounts
    .filter(({ included }) => included)
    .flatMap((account) =>
      account.resources
        .filter(({ enabled, readEnabled }) => enabled && readEnabled)
        .map((resource): [ExternalAccount, ExternalAccountResource] => [account, resource]),
    )
}

const isSignedOut = ({ connectionState }: ExternalAccountResource) =>
  connectionState === 'authentication-required'

function calendarAccount(
  account: ExternalAccount,
  connectorId: CalendarAccount['connectorId'],
): CalendarAccount {
  const { externalAccountId, identityRevisionHash, accountAddress, identityState } = account
  // JSON keeps the borders between the parts, so different identities don't run together. The key
  // changes with each part, even with an address that isn't verified and therefore isn't shown.
  const identity = [externalAccountId, identityRevisionHash, accountAddress]
  return {
    accountId: externalAccountId,
    identityKey: sha256Hex(JSON.stringify(identity)),
    identityRevisionHash,
    connectorId,
    label: account.displayName,
    address: identityState === 'verified' ? accountAddress : null,
    role: account.role,
  }
}

/**
 * Gathers the names over the capabilities of the matching statuses. A connector without a status
 * gives an empty set, so no tool counts as seen.
 */
function toolsSeen(
  statuses: readonly ConnectorStatusEntry[],
  providerId: string,
  connectorId: string,
) {
  return new Set(
    statuses
      .filter((status) => status.runtimeProviderId === providerId)
      .filter((status) => status.connectorId === connectorId)
      .flatMap(({ capabilities }) => capabilities)
      .flatMap(({ observedToolNames }) => observedToolNames),
  )
}
