import type { WorkspaceEvent } from '../../shared/records/workspaceEvents.ts'
import type { SendToWindow } from '../channels/registerChannel.ts'

/** Tells the window that something happened to the open workspace. */
export function sendWorkspaceEvent(
  sendToWindow: SendToWindow,
  event: Pick<WorkspaceEvent, 'type' | 'path'> & Partial<WorkspaceEvent>,
) {
  sendToWindow('workspace.event', {
    documentId: null,
    memoryChanges: [],
    memoryRefresh: 'none',
    ...event,
  })
}
