/*
 * Picks the preview component for the reference in the shared preview state, and renders nothing
 * while there is none.
 */
import { useConversations } from '../ConversationController.ts'
import { DeliverablePreview } from './DeliverablePreview.tsx'
import styles from './DocumentPreviewPanel.module.css'
import { LibraryItemPreview } from './LibraryItemPreview.tsx'
import { MemoryDocumentPreview } from './MemoryDocumentPreview.tsx'

/** Shows the document by its kind. */
export function DocumentPreviewPanel() {
  const { preview } = useConversations()
  const reference = preview.use((state) => state.reference)
  if (!reference) return null
  // A changed key mounts the preview anew and drops its state. Any change to a library reference
  // does so, but a memory document keeps its mount across revisions, since its key is the
  // documentId alone.
  return (
    <section aria-label={`Preview of ${reference.displayName}`} className={styles.panel}>
      {'itemId' in reference ? (
        <LibraryItemPreview key={JSON.stringify(reference)} reference={reference} />
      ) : reference.artifactKind === 'memory' ? (
        <MemoryDocumentPreview key={reference.documentId} reference={reference} />
      ) : (
        <DeliverablePreview
          key={`${reference.artifactId} ${reference.revision}`}
          reference={reference}
        />
      )}
    </section>
  )
}
