/*
 * Fetches the preview of a file deliverable over the bridge and shows it under the common head.
 * The request decides between waiting, failure and content; after that the media type decides how
 * the content is drawn. PDFs and pictures load from a URL made from the reference, while
 * everything else is drawn from the text in the answer.
 */
import { useEffect, useState } from 'react'
import type { ResponseOf } from '../../../../shared/contract/ChannelContract.ts'
import type { FileDeliverableReference } from '../../../../shared/records/deliverables.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Notice } from '../../shell/elements/Notice.tsx'
import { ScrollArea } from '../../shell/elements/ScrollArea.tsx'
import { MarkdownView } from '../../shell/reader/MarkdownView.tsx'
import styles from './DocumentPreviewPanel.module.css'
import { DocumentPreviewStatus } from './DocumentPreviewStatus.tsx'
import { documentKindLabel } from './documentLabels.ts'
import { PreviewHead } from './PreviewHead.tsx'
import { PdfPreview } from './pdf/PdfPreview.tsx'
import { deliverablePreviewUrl } from './previewAddress.ts'

type Content = ResponseOf<'conversation.artifact.preview'>

/** A file that the assistant has made or shown, as it was then. */
export function DeliverablePreview({ reference }: { reference: FileDeliverableReference }) {
  const { displayName, mediaType, relativePath } = reference
  // Null means the answer is still awaited. The one state holds all three cases, so a failure and
  // a content can't both be set.
  const [content, setContent] = useState<Content | 'failed' | null>(null)
  useEffect(() => {
    // A rejection becomes 'failed', whatever its reason, so the user reads one general message. A
    // new reference doesn't reset the content to null; DocumentPreviewPanel mounts this anew for
    // another artifact or revision.
    BridgeClient.previewConversationFile(reference).then(setContent, () => setContent('failed'))
  }, [reference])
  return (
    <>
      <PreviewHead
        title={displayName}
        kind={documentKindLabel(mediaType, relativePath)}
        path={relativePath}
      />
      {content === null ? (
        <DocumentPreviewStatus>Preparing preview…</DocumentPreviewStatus>
      ) : content === 'failed' ? (
        <DocumentPreviewStatus tone="error">
          This document could not be previewed. It may have moved, changed, or use an unsupported
          format.
        </DocumentPreviewStatus>
      ) : (
        <DeliverableContent reference={reference} content={content} />
      )}
    </>
  )
}

interface ContentProps {
  reference: FileDeliverableReference
  content: Content
}

function DeliverableContent({ reference, content: { text, truncated } }: ContentProps) {
  const { displayName, mediaType } = reference
  const url = deliverablePreviewUrl(reference)
  // PDFs and pictures leave before the notice below, so truncated has no effect on them.
  if (mediaType === 'application/pdf') return <PdfPreview sourceUrl={url} />
  if (mediaType.startsWith('image/'))
    return <img className={styles.picture} src={url} alt={displayName} />
  // Markdown is rendered; other text stays as it is written, in a pre.
  return (
    <ScrollArea className={styles.text}>
      {truncated && (
        <Notice className={styles.note}>
          Showing the beginning of this document. Open in the default app for the full document.
        </Notice>
      )}
      {mediaType === 'text/markdown' ? (
        <MarkdownView markdown={text} />
      ) : (
        <pre className={styles.plain}>{text}</pre>
      )}
    </ScrollArea>
  )
}
