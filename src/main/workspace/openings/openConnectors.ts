import type { ConnectorPorts } from '../../../runtime/policy/connectorPorts.ts'

export interface WorkspaceConnectors {
  /** What the governor asks of them. Without it every connector call is refused. */
  ports?: ConnectorPorts
}

/** The accounts and tools that AI runs reach. Without it they reach none. */
export async function openConnectors(): Promise<WorkspaceConnectors> {
  return {}
}
