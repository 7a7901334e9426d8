export type WorkspaceTaskCapture = object

/** Finds tasks in what mail and calendar bring, so it comes after both. */
export async function openTaskCapture(): Promise<WorkspaceTaskCapture> {
  return {}
}
