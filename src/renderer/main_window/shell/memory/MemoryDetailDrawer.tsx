import { useEffect, useRef, useState } from 'react'
import { LoadingPanel } from '../elements/LoadingPanel.tsx'
import { Notice } from '../elements/Notice.tsx'
import { useFocusReturn } from '../elements/useFocusReturn.ts'
import { useAppStore } from '../state/AppStore.ts'
import { DrawerFrame } from './DrawerFrame.tsx'
import styles from './MemoryDetailDrawer.module.css'
import { useHasMemoryDraft } from './memoryDrafts.ts'
import { OpenDocument } from './OpenDocument.tsx'
import { useMemoryDocument } from './useMemoryDocument.ts'

/** One document, open beside whichever page is shown. */
export function MemoryDetailDrawer({ documentId }: { documentId: string }) {
  // The last change of each document can be undone for as long as the drawer is open.
  const [undoTokens, setUndoTokens] = useState<Record<string, string | null>>({})
  const drawer = useRef<HTMLDivElement>(null)
  useFocusReturn(drawer, documentId)
  useEffect(() => {
    const close = (event: KeyboardEvent) => {
      if (event.defaultPrevented) return
      const { trail, stepBack } = useAppStore.getState()
      if (event.key === 'ArrowLeft' && event.altKey && trail.length) {
        // Otherwise the page behind would change.
        event.preventDefault()
        stepBack()
      }
      if (event.key !== 'Escape') return
      const { target } = event
      // There the key empties the field.
      if (target instanceof HTMLInputElement && target.type === 'search' && target.value) return
      useAppStore.getState().select(null)
    }
    window.addEventListener('keydown', close)
    return () => window.removeEventListener('keydown', close)
  }, [])
  return (
    <div ref={drawer} className={styles.place}>
      <SelectedDocument
        key={documentId}
        documentId={documentId}
        undoToken={undoTokens[documentId] ?? null}
        onUndoToken={(token) => setUndoTokens((tokens) => ({ ...tokens, [documentId]: token }))}
      />
    </div>
  )
}

interface SelectedProps {
  documentId: string
  undoToken: string | null
  onUndoToken: (token: string | null) => void
}

function SelectedDocument({ documentId, ...undo }: SelectedProps) {
  const { summary, document, failure, reload, isListRead } = useMemoryDocument(documentId)
  const hasDraft = useHasMemoryDraft(documentId)
  const isGone = isListRead && !summary
  // A file that was deleted takes its place in the drawer with it, but not the user's words.
  if (isGone ? !(document && hasDraft) : !(document || summary)) return null
  const readFailure = failure && (
    <Notice tone="danger" title="This memory could not be read" onRetry={reload}>
      {failure}
    </Notice>
  )
  if (document) {
    return (
      <OpenDocument
        document={document}
        isOpening={!summary && !isGone}
        isGone={isGone}
        reload={reload}
        {...undo}
      >
        {readFailure}
      </OpenDocument>
    )
  }
  return (
    <DrawerFrame document={summary!} isOpening>
      {readFailure || <LoadingPanel>Loading memory…</LoadingPanel>}
    </DrawerFrame>
  )
}
