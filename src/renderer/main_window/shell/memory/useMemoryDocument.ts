import { useCallback, useEffect, useRef, useState } from 'react'
import type { MemoryDocument, MemorySummary } from '../../../../shared/memory/memoryDocument.ts'
import { decodeBridgeError, describeBridgeError } from '../client/bridgeErrors.ts'
import { useAppStore } from '../state/AppStore.ts'
import { useAllDocuments } from '../state/useAllDocuments.ts'

/** A document in full, which follows every change of its file. */
export function useMemoryDocument(documentId: string) {
  const summary = useAppStore(({ documents }) => documents.find(({ id }) => id === documentId))
  const [document, setDocument] = useState<MemoryDocument | null>(null)
  const [failure, setFailure] = useState<string | null>(null)
  // A large memory's list would hold up the document itself.
  useAllDocuments(document !== null || failure !== null)
  const isListRead = useAppStore((store) => store.hasAllDocuments)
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
      if (read === reads.current) setFailure(describeReadFailure(error, documentId))
      return null
    }
  }, [documentId])

  // A file that only moved keeps its text, and may get another title by its name.
  const latest = summary && versionOf(summary)
  const isOutdated = latest
    ? latest !== (document && versionOf(document))
    : !isListRead && !document
  // biome-ignore lint/correctness/useExhaustiveDependencies: another version may follow while the last one is still read.
  useEffect(() => {
    if (isOutdated) reload()
  }, [isOutdated, latest, reload])

  return {
    summary,
    document,
    failure,
    reload,
    /** Until then, a document without a summary may still exist. */
    isListRead,
  }
}

const versionOf = ({ revision, path, title }: MemorySummary | MemoryDocument) =>
  JSON.stringify([revision, path, title])

function describeReadFailure(error: unknown, documentId: string) {
  const { documents } = useAppStore.getState()
  const paths = documents.filter(({ id }) => id === documentId).map(({ path }) => `“${path}”`)
  if (decodeBridgeError(error).code !== 'conflict' || paths.length < 2)
    return describeBridgeError(error)
  return `${paths.join(' and ')} have the same id, as a copied file has that of the first one. Remove the “id” line at the top of the copy, and both can be read.`
}
