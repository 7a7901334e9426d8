import { sendWorkspaceEvent } from './sendWorkspaceEvent.ts'
import type { WorkspaceOpening } from './WorkspaceOpening.ts'

/** Tells the window and the routines that a task has changed, or the suggestions as a whole. */
export function announceTaskChange(
  { services, signal, application }: WorkspaceOpening,
  documentId: string,
) {
  if (signal.aborted) return
  sendWorkspaceEvent(application.sendToWindow, { type: 'changed', path: null, documentId })
  services.routines?.scheduler.requestPass()
}

/** Stands for the suggestions, of which none has a document. */
export const suggestionsChanged = 'obligation-review'
