export type WorkspaceLinkedIn = object

/** Messages and posts on LinkedIn. Without it neither is read. */
export async function openLinkedIn(): Promise<WorkspaceLinkedIn> {
  return {}
}
