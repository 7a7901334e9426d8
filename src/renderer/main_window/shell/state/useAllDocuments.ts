import { useEffect } from 'react'
import { useAppStore } from './AppStore.ts'

/**
 * All documents of the memory, or nothing until they are first read: a day only needs its projects,
 * and a large memory takes much of the window's.
 * @param isNeeded Whether to read them by now.
 */
export function useAllDocuments(isNeeded = true) {
  const documents = useAppStore((store) => store.documents)
  const isRead = useAppStore((store) => store.hasAllDocuments)
  useEffect(() => {
    if (isNeeded) readAllDocuments()
  }, [isNeeded])
  return isRead ? documents : null
}

/** For who will need them in a moment. */
export function readAllDocuments() {
  const { needsAllDocuments, loadDocuments } = useAppStore.getState()
  if (!needsAllDocuments) void loadDocuments(true)
}
