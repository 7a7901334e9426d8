/*
 * Shows the current text of a memory document, even when the conversation referred to an earlier
 * revision, and says so if the two differ. useMemoryDocument supplies the text and the state of
 * the list, from which the waiting and failure messages follow.
 */
import { useNavigate } from 'react-router'
import type { MemoryArtifactReference } from '../../../../shared/memory/memoryDocument.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { ScrollArea } from '../../shell/elements/ScrollArea.tsx'
import { MemoryDocumentViewer } from '../../shell/memory/MemoryDocumentViewer.tsx'
import { useMemoryDocument } from '../../shell/memory/useMemoryDocument.ts'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import { useAppStore } from '../../shell/state/AppStore.ts'
import styles from './DocumentPreviewPanel.module.css'
import { DocumentPreviewStatus } from './DocumentPreviewStatus.tsx'
import { PreviewHead } from './PreviewHead.tsx'

/** A memory document as it is now. */
export function MemoryDocumentPreview({ reference }: { reference: MemoryArtifactReference }) {
  // This revision is the one the conversation knew; it serves only for the comparison with the
  // current document.
  const { documentId, relativePath, revision, title } = reference
  const { summary, document, failure, isListRead } = useMemoryDocument(documentId)
  const navigate = useNavigate()
  const openInMemory = () => {
    // Selected before navigating, so that the selection is already in the store when the Memory
    // page renders.
    useAppStore.getState().select(documentId)
    navigate(AppRoutes.memoryBrowse)
  }
  // A failure wins over a document that is already there. Without either, it is still waiting
  // while the list is unread or has a summary for this document; a list that was read without one
  // means unavailable.
  return (
    <>
      <PreviewHead
        title={title}
        kind="Markdown"
        path={relativePath}
        actions={
          <Button kind="quiet" small onClick={openInMemory}>
            Open in Memory
          </Button>
        }
      />
      {failure ? (
        <DocumentPreviewStatus tone="error">{failure}</DocumentPreviewStatus>
      ) : document ? (
        <ScrollArea className={styles.text}>
          {document.revision !== revision && (
            <Notice className={styles.note}>
              Updated since this conversation · Showing current version
            </Notice>
          )}
          <MemoryDocumentViewer markdown={document.markdown} />
        </ScrollArea>
      ) : summary || !isListRead ? (
        <DocumentPreviewStatus>Preparing preview…</DocumentPreviewStatus>
      ) : (
        <DocumentPreviewStatus tone="error">
          The memory preview is unavailable.
        </DocumentPreviewStatus>
      )}
    </>
  )
}
