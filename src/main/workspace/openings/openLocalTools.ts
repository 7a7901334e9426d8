export type WorkspaceLocalTools = object

/** The files and programs of the computer, for AI runs. Without it they do without. */
export async function openLocalTools(): Promise<WorkspaceLocalTools> {
  return {}
}
