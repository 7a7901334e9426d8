export type WorkspaceRuntime = object

/** The AI agents, bound to this workspace. Without it no run begins. */
export async function openRuntime(): Promise<WorkspaceRuntime> {
  return {}
}
