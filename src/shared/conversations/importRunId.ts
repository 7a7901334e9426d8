/** Begins the ids of the runs that an import has made. */
export const importRunIdPrefix = 'import-'

/** Whether a run came from an import, and not from going on with the conversation here. */
export function isImportRunId(runId: string) {
  return runId.startsWith(importRunIdPrefix)
}
