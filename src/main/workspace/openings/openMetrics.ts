export type WorkspaceMetrics = object

/** The time that Tavrin saved. Without it only these figures are missing. */
export async function openMetrics(): Promise<WorkspaceMetrics> {
  return {}
}
