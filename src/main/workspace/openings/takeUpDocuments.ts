/*
 * Starts the unfinished documents in the background at once, and again on each resume or account
 * change until the opening ends. Nothing is awaited, so the opening doesn't wait for the library.
 */
import { inBackground } from '../../inBackground.ts'
import { resumeLibraryQueue } from '../resumeLibraryQueue.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'
import type { WorkspaceLibrary } from './openLibrary.ts'

/** Goes on reading the library now, after each sleep, and with each new account. */
export function takeUpDocuments(opening: WorkspaceOpening, { queue }: WorkspaceLibrary) {
  const { desktop, runtime } = opening.application
  // Only the account notice passes true; the opening and a resume keep the default.
  const takeUp = (isNewAccount = false) =>
    inBackground(queue.takeUpUnfinished({ isNewAccount }), 'import.failed')
  opening.onEnd(
    desktop.activity.onResume(() => {
      inBackground(resumeLibraryQueue(opening), 'import.failed')
      takeUp()
    }),
  )
  opening.onEnd(runtime.notices.on('accountChanged', () => takeUp(true)))
  takeUp()
}
