export type WorkspacePolicy = object

/** What an AI run may do. Without it no run begins. */
export async function openPolicy(): Promise<WorkspacePolicy> {
  return {}
}
