import { useEffect, useRef, useState } from 'react'
import type { BackupProgress } from '../../../../shared/records/backups.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { describeBridgeError } from '../client/bridgeErrors.ts'
import { openWorkspaceIn } from '../client/openWorkspaceIn.ts'
import { countLabel } from '../helpers/countLabel.ts'
import { formatTime } from '../helpers/formatTime.ts'
import { useAppStore } from '../state/AppStore.ts'

interface BackupResult {
  text: string
  /** The workspace in which the user may want to go on instead. */
  other?: { name: 'earlier' | 'restored'; folder: string }
}

/** Copies the workspace in one direction or the other, one operation at a time. */
export function useBackup() {
  const [operationId, setOperationId] = useState<string | null>(null)
  const [progress, setProgress] = useState<BackupProgress | null>(null)
  const [result, setResult] = useState<BackupResult | null>(null)
  const isChoosing = useRef(false)

  useEffect(
    () =>
      BridgeClient.onBackupProgress((event) => {
        if (event.operationId === operationId) setProgress(event)
      }),
    [operationId],
  )

  /** A failure appears in the window's error banner. */
  const run = async (operate: (operationId: string) => Promise<BackupResult>) => {
    const { setError } = useAppStore.getState()
    const id = crypto.randomUUID()
    setOperationId(id)
    setProgress(null)
    setResult(null)
    setError(null)
    try {
      setResult(await operate(id))
    } catch (error) {
      setError(describeBridgeError(error))
    }
    setOperationId(null)
  }

  /** The second press of a double click must not ask for folders once more. */
  const chooseFolders = async (...kinds: FolderKind[]) => {
    const folders: string[] = []
    if (isChoosing.current) return folders
    isChoosing.current = true
    for (const kind of kinds) {
      const folder = await chooseFolder(kind)
      if (!folder) break
      folders.push(folder)
    }
    isChoosing.current = false
    return folders.length === kinds.length ? folders : []
  }

  return {
    isRunning: operationId !== null,
    progress,
    result,
    cancel: () => {
      // The operation's own request tells how it ended.
      if (operationId) BridgeClient.cancelBackup(operationId).catch(() => {})
    },
    createBackup: async () => {
      const [destination] = await chooseFolders('full-workspace')
      if (!destination) return
      await run(async (id) => {
        const { entryCount } = await BridgeClient.createFullBackup(id, destination)
        return {
          text: `Full backup completed with ${entryCount.toLocaleString()} verified entries.`,
        }
      })
    },
    exportMemory: async () => {
      const [destination] = await chooseFolders('memory-export')
      if (!destination) return
      await run(async (id) => {
        const manifest = await BridgeClient.createMemoryExport(id, destination)
        const count = manifest.unresolvedLibraryReferences
        const unresolved = countLabel(count, 'unresolved document reference')
        return { text: `Portable memory export completed. ${unresolved}.` }
      })
    },
    restore: async () => {
      const [source, destination] = await chooseFolders('restore', 'restore-destination')
      if (!source || !destination) return
      await run(async (id) => {
        const { workspacePath: before } = useAppStore.getState()
        const { routinesFrom } = await BridgeClient.restoreFullBackup(id, source, destination)
        const text = `Full workspace backup restored into the selected empty folder.${tellRoutines(routinesFrom)}`
        const { path } = await BridgeClient.currentWorkspace()
        // That of another workspace, as on a new computer, waits to be opened.
        if (path === before) return { text, other: { name: 'restored', folder: destination } }
        if (!before || !path) return { text }
        return {
          text: `${text} You now work in “${path}”. Your workspace as it was is still in “${before}”.`,
          other: { name: 'earlier', folder: before },
        }
      })
    },
    open: (folder: string) =>
      run(async () => {
        await openWorkspaceIn(folder)
        return { text: `You now work in “${folder}”.` }
      }),
  }
}

/** Their results lie outside the workspace's folder, so the earlier one hasn't kept them either. */
function tellRoutines(from: string | null) {
  if (!from) return ''
  return ` Work lists what your routines did until ${formatTime(from, 'dateTime')}.`
}

type FolderKind = Parameters<typeof BridgeClient.chooseBackupDestination>[0]

/** Null when the user changed their mind. */
async function chooseFolder(kind: FolderKind) {
  try {
    return (await BridgeClient.chooseBackupDestination(kind)).path
  } catch (error) {
    useAppStore.getState().setError(describeBridgeError(error))
    return null
  }
}
