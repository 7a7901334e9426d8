import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { type OpeningNeeds, openWorkspace } from './openWorkspace.ts'

/** Opens, beside the rest of the start, the workspace that was open last. Never fails. */
export function openLastWorkspace(folder: string, needs: OpeningNeeds) {
  const { shell } = needs
  shell.startupOpening = shell.workspace
    .inTurn(() => openWorkspace(folder, needs))
    .catch((error) => diagnostics.capture('workspace.failed', error))
    .finally(() => {
      shell.startupOpening = null
    })
  return shell.startupOpening
}

/**
 * Opens the workspace that the user wants from now on. If that fails, the one before is opened
 * again. Must run in the workspace's turn.
 */
export async function switchWorkspace(
  folder: string,
  needs: OpeningNeeds,
  options?: { created: boolean },
) {
  const { workspace } = needs.shell
  const previous = workspace.isOpen ? workspace.path : null
  try {
    await openWorkspace(folder, needs, options)
  } catch (error) {
    if (previous) {
      await openWorkspace(previous, needs).catch((failure) =>
        diagnostics.capture('workspace.failed', failure),
      )
    }
    throw error
  }
  await needs.settings.setActiveWorkspace(folder, true)
}
