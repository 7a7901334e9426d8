import { useState } from 'react'
import type { WorkspaceManifest } from '../../../../shared/records/workspaceManifest.ts'
import { describeBridgeError } from '../client/bridgeErrors.ts'
import { useAppStore } from '../state/AppStore.ts'

/** Saves what the workspace's manifest holds. A failure appears in the window's error banner. */
export function useManifestSave() {
  const [state, setState] = useState<'idle' | 'saving' | 'saved'>('idle')

  const save = async (request: () => Promise<WorkspaceManifest>) => {
    const { workspacePath, setWorkspace, setError } = useAppStore.getState()
    setState('saving')
    setError(null)
    try {
      const manifest = await request()
      // Another workspace may have been opened meanwhile.
      if (workspacePath && useAppStore.getState().workspacePath === workspacePath) {
        setWorkspace(workspacePath, manifest)
      }
      setState('saved')
      return manifest
    } catch (error) {
      setError(describeBridgeError(error))
      setState('idle')
      return null
    }
  }

  return {
    save,
    isSaving: state === 'saving',
    isSaved: state === 'saved',
    /** The notice must not stand beside a change that isn't saved. */
    hideSavedNotice: () => setState((now) => (now === 'saved' ? 'idle' : now)),
  }
}
