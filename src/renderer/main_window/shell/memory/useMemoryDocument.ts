import { useCallback, useEffect, useRef, useState } from 'react'
import type { MemoryDocument } from '../../../../shared/memory/memoryDocument.ts'
import { decodeBridgeError, describeBridgeError } from '../client/bridgeErrors.ts'
import { useAppStore } from '../state/AppStore.ts'

/** A document in full, which follows every change of its file. */
export function useMemoryDocument(documentId: string) {
  const summary = useAppStore(({ documents }) => documents.find(({ id }) => id === documentId))
  const [document, setDocument] = useState<MemoryDocument | null>(null)
  const [failure, setFailure] = useState<string | null>(null)
  const reads = useRef(0)

  /** Gives the document, or nothing when it cannot be read: then the drawer says why. */
  const reload = useCallback(async () => {
    reads.current += 1
    const read = reads.current
    setFailure(null)
    try {
      const latest = await useAppStore.getState().refreshDocument(documentId)
      if (read === reads.current) setDocument(latest)
      return latest
    } catch (error) {
      if (read === reads.current) setFailure(describeReadFailure(error))
      return null
    }
  }, [documentId])

  const revision = summary?.revision
  const isOutdated = revision !== undefined && revision !== document?.revision
  // biome-ignore lint/correctness/useExhaustiveDependencies: another revision may follow while the last one is still read.
  useEffect(() => {
    if (isOutdated) reload()
  }, [isOutdated, revision, reload])

  return { summary, document, failure, reload }
}

function describeReadFailure(error: unknown) {
  const message = describeBridgeError(error)
  if (decodeBridgeError(error).code !== 'conflict') return message
  return `${message}. A copied file has the id of the first one: remove the “id” line at the top of the copy.`
}
