export type WorkspaceConnectors = object

/** The accounts and tools that AI runs reach. Without it they reach none. */
export async function openConnectors(): Promise<WorkspaceConnectors> {
  return {}
}
