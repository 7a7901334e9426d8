import { classifyTool } from '../../../runtime/connectors/classifyTool.ts'
import { accountFamilyOf } from '../../../runtime/connectors/connectorIds.ts'
import type { ConnectorPorts } from '../../../runtime/policy/connectorPorts.ts'
import type { ProviderSources, SourceCatalog } from '../../../runtime/tools/sourcePorts.ts'

export interface WorkspaceConnectors {
  /** What the governor asks of them. Without it every connector call is refused. */
  ports: ConnectorPorts
  /** Without it nothing is known of the user's accounts, and runs are offered no sources. */
  catalog?: SourceCatalog
  /** By AI provider. */
  sources: Partial<Record<string, ProviderSources>>
}

/** The accounts and tools that AI runs reach. Without it they reach none. */
export async function openConnectors(): Promise<WorkspaceConnectors> {
  return {
    ports: {
      classify: classifyTool,
      authorizeAccount: async ({ connectorId }) =>
        accountFamilyOf(connectorId) ? null : { allowed: true, account: null },
      observeTools() {},
      observeCall() {},
      recordRead() {},
    },
    sources: {},
  }
}
