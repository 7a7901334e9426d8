import type { ConnectorStatusEntry, ConnectorStatusList } from '../../shared/records/connectors.ts'
import type { RunExternalAccount } from '../../shared/records/externalAccounts.ts'

/** A tool by which a run reaches one of the user's sources. */
export interface SourceToolDefinition {
  /** As the provider knows it. */
  name: string
  description: string
  /** A JSON Schema. */
  inputSchema: Record<string, unknown>
  connectorId: string
  runtimeProviderId: string
  readOnly: boolean
}

/** What one AI provider reaches of the user's sources. */
export interface ProviderSources {
  tools(): Promise<SourceToolDefinition[]>
  /** Gives the input as the tool takes it, or fails with what is wrong with it. */
  validateSourceArguments?(
    toolName: string,
    input: Record<string, unknown>,
  ): Record<string, unknown>
  /** Missing where only the provider's agent reaches the sources, in a run. */
  call?(toolName: string, input: Record<string, unknown>, options: SourceCall): Promise<unknown>
}

interface SourceCall {
  runId: string
  signal?: AbortSignal
}

/** What is known of the user's connectors and accounts. */
export interface SourceCatalog {
  /** All of a provider, as the user's switches and choices leave them. */
  buildConnectorAccountCatalog(options: CatalogOptions): Promise<ConnectorStatusList>
  /** Names, or beginnings of names that end in `*`. Who has just got a list passes it on. */
  allowedToolsForConnectors(
    connectorIds: readonly string[],
    options: ToolOptions,
    list?: ConnectorStatusList,
  ): Promise<string[]>
  /** The accounts of such a list that runs may be told of. */
  runtimeContext(list: ConnectorStatusList): Promise<RunExternalAccount[]>
  /** Without a run, what all runs have seen. Who has just got a list passes it on. */
  listStatuses(runId?: string, list?: ConnectorStatusList): Promise<ConnectorStatusEntry[]>
  /** Asks the provider which connectors are there; without force, not again within half a minute. */
  refreshConnectorInventory(options: { force?: boolean; providerId: string }): Promise<void>
  /** Whether it is still to be found out what is connected, or whose accounts of the list they are. */
  isDiscovering(providerId: string, list: ConnectorStatusList): boolean
}

export interface CatalogOptions {
  providerId?: string
  /** Asks the provider again. */
  refresh?: boolean
  /** Waits for no provider. */
  localOnly?: boolean
}

export interface ToolOptions extends CatalogOptions {
  /** Leaves out what changes something, also where the user allows it. */
  readOnly?: boolean
}
