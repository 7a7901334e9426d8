/*
 * Combines the provider routes, the workspace policy, the record of use and the account
 * preferences into one list, and answers questions about access from it. `#connectors` builds the
 * entries without accounts, and `#list` has the accounts added; the public methods pick from that
 * result or pass a change on. A method that takes a `list` works on the caller's snapshot, and
 * otherwise loads one itself. Most questions are answered from local data, and only a refresh or a
 * provider with no listing yet leads to asking a provider. Observed tools and calls flow the other
 * way, into the registry and the catalog.
 */
import type { WorkspacePolicy } from '../../shared/records/actionPolicy.ts'
import type {
  ConnectorObservation,
  ConnectorOperation,
  ConnectorReceipt,
  ConnectorStatusList,
} from '../../shared/records/connectors.ts'
import type { ExternalAccountPreferenceUpdate } from '../../shared/records/externalAccounts.ts'
import type { ConnectorPorts } from '../policy/connectorPorts.ts'
import type { ConnectorCall } from '../RuntimePorts.ts'
import type { CatalogOptions, SourceCatalog, ToolOptions } from '../tools/sourcePorts.ts'
import type { AccountIdentityDiscovery } from './accounts/AccountIdentityDiscovery.ts'
import { decideAccess, type ExternalAccounts, runAccounts } from './accounts/ExternalAccounts.ts'
import type { ConnectorCatalog } from './ConnectorCatalog.ts'
import {
  type ConnectorStatusRegistry,
  connectorKey,
  type ProviderConnector,
} from './ConnectorStatusRegistry.ts'
import { classifyTool } from './classifyTool.ts'
import { accountFamilyOf } from './connectorIds.ts'
import { allowedTools, describeStatus, listConnectors } from './describeConnectors.ts'

interface Needs {
  catalog: ConnectorCatalog
  registry: ConnectorStatusRegistry
  accounts: ExternalAccounts
  identities: AccountIdentityDiscovery
  /**
   * A function and not a value, because the policy is read anew for each list and may have changed
   * since the last.
   */
  readPolicy(): Promise<WorkspacePolicy>
}

/** As many as a run's request holds. */
const mostToolNames = 500

/**
 * The connectors and accounts of the open workspace. The settings, the runs and the governor all get
 * the same answer here, so that nothing is shown as excluded and read all the same.
 */
export class ConnectedSources implements SourceCatalog, ConnectorPorts {
  readonly classify = classifyTool
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /**
   * A refresh has two steps: the providers list their connectors, then `identify` looks for the
   * owners. The second applies only to `anthropic`, or when no provider is named.
   */
  async buildConnectorAccountCatalog({ providerId, refresh, localOnly }: CatalogOptions = {}) {
    const list = await this.#list({ providerId, refresh, localOnly })
    if (!refresh || (providerId && providerId !== 'anthropic')) return list
    // What is known is shown all the same.
    await this.#needs.identities.identify(list).catch(() => {})
    // The first list was made before the owners were looked for, so it is built again, locally, to
    // spare the providers a second question.
    return this.#list({ localOnly: true })
  }

  /** For work that must know whose accounts it reads: fails when the AI couldn't be asked. */
  async identifyAccounts(providerId: string) {
    const list = await this.#list({ providerId, refresh: true })
    if (providerId !== 'anthropic') return list
    await this.#needs.identities.identify(list)
    return this.#list({ localOnly: true })
  }

  async updatePreference(update: ExternalAccountPreferenceUpdate) {
    return this.#needs.accounts.updatePreference(await this.#connectors(), update)
  }

  /** For a new workspace: it learns from these accounts and no others. */
  async selectAccounts(externalAccountIds: readonly string[]) {
    return this.#needs.accounts.selectAccounts(await this.#connectors(), externalAccountIds)
  }

  /**
   * Without a `list` the entries are loaded with the given options. `readOnly` takes the write
   * tools away even where the user has allowed writing.
   */
  async allowedToolsForConnectors(
    connectorIds: readonly string[],
    { readOnly = false, ...options }: ToolOptions,
    list?: ConnectorStatusList,
  ) {
    const { entries } = list ?? (await this.#connectors(options))
    const routes = await this.#needs.catalog.read({ localOnly: true })
    // Duplicates go first, then the cut to 500, then the sorting. So with 501 different names the
    // one found last is dropped, not the last in the alphabet.
    const names = entries
      .filter(({ connectorId }) => connectorIds.includes(connectorId))
      .filter((entry) => !options.providerId || entry.runtimeProviderId === options.providerId)
      .flatMap((entry) => {
        // A list passed in may be older than the catalog; an entry whose route is gone yields no
        // tools.
        const route = routes.find(isSameConnector(entry))
        const writeEnabled = entry.writeEnabled && !readOnly
        return route ? allowedTools(route, { ...entry, writeEnabled }) : []
      })
    // The user's accounts come first.
    return [...new Set(names)].slice(0, mostToolNames).sort()
  }

  async runtimeContext({ accounts }: ConnectorStatusList) {
    return runAccounts(accounts)
  }

  async listStatuses(runId?: string, list?: ConnectorStatusList) {
    const { catalog, registry } = this.#needs
    const { entries, accounts } = list ?? (await this.#list({ localOnly: true }))
    const uses = { seen: registry.seen(runId), lastUse: await registry.lastUse() }
    // The accounts name their connectors as resources. One account that isn't included marks each
    // of its connectors as excluded, for its own provider.
    const excluded = accounts
      .filter(({ included }) => !included)
      .flatMap(({ runtimeProviderId, resources }) =>
        resources.map(({ connectorId }) => ({ runtimeProviderId, connectorId })),
      )
    return (await catalog.read({ localOnly: true })).flatMap((route) => {
      const entry = entries.find(isSameConnector(route))
      const isExcluded = excluded.some(isSameConnector(route))
      return entry ? [describeStatus(route, { ...entry, isExcluded }, uses)] : []
    })
  }

  refreshConnectorInventory(options: { force?: boolean; providerId: string }) {
    return this.#needs.catalog.refresh(options.providerId, options.force ?? false)
  }

  /**
   * Covers both phases, the provider's answer and the search for owners, so that callers don't
   * take an unfinished look for a missing source.
   */
  isDiscovering(providerId: string, list: ConnectorStatusList) {
    const { catalog, identities } = this.#needs
    return catalog.isAsking(providerId) || identities.isOpen(list)
  }

  /**
   * Connectors outside the account families belong to no mailbox or calendar, so they pass with a
   * null account. The others are decided on local data, without waiting for a provider.
   */
  async authorizeAccount(operation: ConnectorOperation) {
    if (!accountFamilyOf(operation.connectorId)) return { allowed: true as const, account: null }
    const { accounts } = await this.#list({ localOnly: true })
    return decideAccess(accounts, operation)
  }

  async ownAddresses() {
    const { accounts } = await this.#list({ localOnly: true })
    return accounts.flatMap(({ included, accountAddress }) =>
      included && accountAddress ? [accountAddress.toLowerCase()] : [],
    )
  }

  /**
   * The registry gets only the tools that can be classified. The catalog gets all the names and
   * skips the unknown ones itself.
   */
  async observeTools({ runtimeProviderId, runId, toolNames, occurredAt }: ConnectorObservation) {
    for (const toolName of toolNames) {
      const operation = classifyTool(runtimeProviderId, toolName)
      if (operation) this.#needs.registry.observe({ operation, occurredAt, runId })
    }
    await this.#needs.catalog.observeTools(runtimeProviderId, toolNames, occurredAt)
  }

  async observeCall(operation: ConnectorOperation, { toolName, runId, input }: ConnectorCall) {
    const { catalog, registry } = this.#needs
    const occurredAt = new Date().toISOString()
    // Only the names of the fields are kept, never what they hold: `{ to, subject }` is recorded
    // as `to` and `subject`.
    const inputFields = Object.keys(input)
    registry.observe({ operation, occurredAt, runId, inputFields })
    await catalog.observeTools(operation.runtimeProviderId, [toolName], occurredAt)
  }

  recordRead(receipt: ConnectorReceipt) {
    return this.#needs.registry.recordRead(receipt)
  }

  async #list(options: CatalogOptions) {
    return this.#needs.accounts.catalog(await this.#connectors(options))
  }

  /** Without their accounts. */
  async #connectors(options: CatalogOptions = { localOnly: true }): Promise<ConnectorStatusList> {
    const { catalog, registry, readPolicy } = this.#needs
    // A provider may take seconds to answer, and the user may switch something off meanwhile.
    const routes = await catalog.read(options)
    const [policy, lastUse] = await Promise.all([readPolicy(), registry.lastUse()])
    // ISO times sort as text in order of time, so the last is the newest. Without any routes the
    // list is dated to the start of 1970.
    const times = routes.map(({ checkedAt }) => checkedAt)
    return {
      checkedAt: times.sort().at(-1) ?? new Date(0).toISOString(),
      entries: listConnectors(routes, policy, { seen: registry.seen(), lastUse }),
      accounts: [],
    }
  }
}

function isSameConnector(connector: ProviderConnector) {
  return (other: ProviderConnector) => connectorKey(other) === connectorKey(connector)
}
