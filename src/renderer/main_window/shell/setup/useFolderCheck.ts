import { useEffect, useState } from 'react'
import type { WorkspaceLocationState } from '../../../../shared/records/workspaceManifest.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { stepErrorMessage } from '../client/bridgeErrors.ts'

interface Check {
  path: string
  verdict?: WorkspaceLocationState
  error?: string
}

const pauseAfterTyping = 150

/** Whether a workspace is or could be at the path that the user is typing. */
export function useFolderCheck(path: string) {
  const [check, setCheck] = useState<Check | null>(null)

  useEffect(() => {
    if (!path.trim()) return
    let wanted = true
    const look = async () => {
      const next = await checkFolder(path)
      if (wanted) setCheck(next)
    }
    const timer = setTimeout(look, pauseAfterTyping)
    // What was wrong with the folder may have been put right in another program.
    window.addEventListener('focus', look)
    return () => {
      wanted = false
      clearTimeout(timer)
      window.removeEventListener('focus', look)
    }
  }, [path])

  const current = check?.path === path ? check : null
  return {
    verdict: current?.verdict,
    error: current?.error,
    checking: path.trim() !== '' && !current,
    /** Looks again at once, and shows what it finds. */
    async repeat() {
      const next = await checkFolder(path)
      setCheck(next)
      return next
    },
  }
}

async function checkFolder(path: string): Promise<Check> {
  try {
    return { path, verdict: await BridgeClient.checkWorkspaceLocation(path) }
  } catch (error) {
    return { path, error: stepErrorMessage(error) }
  }
}
