import type { WorkspaceEvent } from '../../../../shared/records/workspaceEvents.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'

/** Calls back whenever the tasks may have changed. Answers how to stop that. */
export function onTaskChanges(changed: () => void) {
  return BridgeClient.onWorkspaceEvent((event) => {
    if (changesTasks(event)) changed()
  })
}

/** Most notes are no tasks, and reading all tasks takes a while. */
function changesTasks({ type, memoryChanges }: WorkspaceEvent) {
  if (type !== 'changed') return type === 'opened'
  if (memoryChanges.length === 0) return true
  return memoryChanges.some(
    (change) =>
      // Nothing is known of a note that is gone.
      change.type === 'deleted' || change.document.frontmatter.recordRole === 'obligation',
  )
}
