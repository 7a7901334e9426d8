/** Begins the ids of the runs that an import has made. */
export const importRunIdPrefix = 'import-'
/** Begins those that a bundle or a backup has brought, which may have been imported before. */
export const transferRunIdPrefix = 'transfer-'

/** Whether a run came from an import, and not from going on with the conversation here. */
export function isImportRunId(runId: string) {
  return runId.startsWith(importRunIdPrefix)
}

/** Whether the run was no run of this workspace. */
export function isForeignRunId(runId: string) {
  return isImportRunId(runId) || runId.startsWith(transferRunIdPrefix)
}
