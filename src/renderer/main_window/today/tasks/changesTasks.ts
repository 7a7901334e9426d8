import type { WorkspaceEvent } from '../../../../shared/records/workspaceEvents.ts'

/** Whether the tasks may have changed. Most notes are none, and reading all tasks takes a while. */
export function changesTasks({ type, memoryChanges }: WorkspaceEvent) {
  if (type !== 'changed') return type === 'opened'
  if (memoryChanges.length === 0) return true
  return memoryChanges.some(
    (change) =>
      // Nothing is known of a note that is gone.
      change.type === 'deleted' || change.document.frontmatter.recordRole === 'obligation',
  )
}
