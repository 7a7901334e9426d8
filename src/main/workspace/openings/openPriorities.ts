export type WorkspacePriorities = object

/** The picture of what matters now. Without it routines work with the memory alone. */
export async function openPriorities(): Promise<WorkspacePriorities> {
  return {}
}
