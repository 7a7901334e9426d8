export type WorkspaceHealth = object

/** Looks after the memory. Without it nothing is checked or tidied. */
export async function openHealth(): Promise<WorkspaceHealth> {
  return {}
}
