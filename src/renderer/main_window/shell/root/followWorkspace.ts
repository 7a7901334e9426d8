import type { WorkspaceEvent } from '../../../../shared/records/workspaceEvents.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { rendererDiagnostics } from '../client/rendererDiagnostics.ts'
import { useAppStore } from '../state/AppStore.ts'

/** Keeps the store like the workspace's folder, whoever changed it. */
export const followWorkspace = () => BridgeClient.onWorkspaceEvent(follow)

async function follow({ type, memoryRefresh, memoryChanges }: WorkspaceEvent) {
  if (type === 'opened') return followOpening()
  if (type === 'health') return
  const { applyMemoryChanges, loadDocuments, setWorkspace, loseWorkspace } = useAppStore.getState()
  if (memoryRefresh === 'patch') applyMemoryChanges(memoryChanges)
  if (memoryRefresh === 'full') await loadDocuments()
  try {
    const { path, manifest, failure } = await BridgeClient.currentWorkspace()
    if (path && manifest) setWorkspace(path, manifest)
    else if (failure) loseWorkspace(failure)
  } catch (error) {
    rendererDiagnostics.capture('renderer.recovery', error)
  }
}

/** A restored backup takes the place of the workspace that it was made of, in another folder. */
async function followOpening() {
  const { workspacePath, loadDocuments, setWorkspace } = useAppStore.getState()
  // Until the window shows a workspace, the screens of the start take over the one they open.
  if (workspacePath === null) return
  try {
    const { path, manifest } = await BridgeClient.currentWorkspace()
    if (!path || !manifest || path === workspacePath) return
    setWorkspace(path, manifest)
    await loadDocuments()
  } catch (error) {
    rendererDiagnostics.capture('renderer.recovery', error)
  }
}
