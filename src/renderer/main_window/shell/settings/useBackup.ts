import { useEffect, useState } from 'react'
import type { BackupProgress } from '../../../../shared/records/backups.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { describeBridgeError } from '../client/bridgeErrors.ts'
import { useAppStore } from '../state/AppStore.ts'

/** Copies the workspace in one direction or the other, one operation at a time. */
export function useBackup() {
  const [operationId, setOperationId] = useState<string | null>(null)
  const [progress, setProgress] = useState<BackupProgress | null>(null)
  const [result, setResult] = useState<string | null>(null)

  useEffect(
    () =>
      BridgeClient.onBackupProgress((event) => {
        if (event.operationId === operationId) setProgress(event)
      }),
    [operationId],
  )

  /** Gives the text of success; a failure appears in the window's error banner. */
  const run = async (operate: (operationId: string) => Promise<string>) => {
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

  return {
    isRunning: operationId !== null,
    progress,
    result,
    cancel: () => {
      // The operation's own request tells how it ended.
      if (operationId) BridgeClient.cancelBackup(operationId).catch(() => {})
    },
    createBackup: async () => {
      const destination = await chooseFolder('full-workspace')
      if (!destination) return
      await run(async (id) => {
        const { entryCount } = await BridgeClient.createFullBackup(id, destination)
        return `Full backup completed with ${entryCount.toLocaleString()} verified entries.`
      })
    },
    exportMemory: async () => {
      const destination = await chooseFolder('memory-export')
      if (!destination) return
      await run(async (id) => {
        const manifest = await BridgeClient.createMemoryExport(id, destination)
        const count = manifest.unresolvedLibraryReferences
        const noun = count === 1 ? 'reference' : 'references'
        return `Portable memory export completed. ${count.toLocaleString()} unresolved document ${noun}.`
      })
    },
    restore: async () => {
      const source = await chooseFolder('restore')
      const destination = source && (await chooseFolder('restore-destination'))
      if (!destination) return
      await run(async (id) => {
        await BridgeClient.restoreFullBackup(id, source, destination)
        return 'Full workspace backup restored into the selected empty folder.'
      })
    },
  }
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
