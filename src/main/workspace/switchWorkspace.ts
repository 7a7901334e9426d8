import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { describeStorageFailure } from '../../shared/errors/storageErrors.ts'
import type { ApplicationServices } from '../ApplicationServices.ts'
import { openWorkspace } from './openWorkspace.ts'

/** Opens, beside the rest of the start, the workspace that was open last. Never fails. */
export function openLastWorkspace(folder: string, application: ApplicationServices) {
  const { shell } = application
  shell.startupOpening = shell.workspace
    .inTurn(() => openWorkspace(folder, application, { takesDraft: true }))
    .catch((error) => {
      diagnostics.capture('workspace.failed', error)
      shell.startupFailure = describeStorageFailure(error) ?? error.message
    })
    .finally(() => {
      shell.startupOpening = null
    })
  return shell.startupOpening
}

/**
 * Opens the workspace that the user wants from now on. Must run in the workspace's turn. When that
 * fails, be it only because a note is just being saved, the one before is opened again: its services
 * have ended by then, and the window that still shows it would find nothing open.
 */
export async function switchWorkspace(
  folder: string,
  application: ApplicationServices,
  options?: { created: boolean },
) {
  const { shell, settings } = application
  const { workspace } = shell
  const previous = workspace.isOpen ? workspace.path : null
  try {
    await openWorkspace(folder, application, options)
  } catch (error) {
    if (previous && !shell.quitting) {
      await openWorkspace(previous, application).catch((failure) =>
        diagnostics.capture('workspace.failed', failure),
      )
    }
    throw error
  }
  await settings.setActiveWorkspace(folder, true)
}
