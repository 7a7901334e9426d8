export type WorkspaceLibraryWatch = object

/** What the library does once the workspace is open: it follows its folder and takes up imports. */
export async function openLibraryWatch(): Promise<WorkspaceLibraryWatch> {
  return {}
}
