export type WorkspaceTasks = object

/** The tasks that lie in the memory, before all that reads or makes tasks. */
export async function openTasks(): Promise<WorkspaceTasks> {
  return {}
}
