export type WorkspaceLibrary = object

/** The documents beside the memory. Without it they can't be found, and stay as they are. */
export async function openLibrary(): Promise<WorkspaceLibrary> {
  return {}
}
