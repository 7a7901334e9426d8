/*
 * Reads the extracted text of a library item page by page and shows it, or says why there is none
 * yet. The first page is read on mount, and later ones when the user asks, each starting at the
 * offset that the previous answer gave. Reading, opening a linked item and retrying share one
 * useAction, and so one failure message.
 */
import { useEffect, useState } from 'react'
import type {
  ContentSegment,
  ExtractionStatus,
  LibraryReference,
} from '../../../../shared/records/library.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { ScrollArea } from '../../shell/elements/ScrollArea.tsx'
import { MarkdownView } from '../../shell/reader/MarkdownView.tsx'
import { useAction } from '../../shell/state/useAction.ts'
import { useConversations } from '../ConversationController.ts'
import styles from './DocumentPreviewPanel.module.css'
import { DocumentPreviewStatus } from './DocumentPreviewStatus.tsx'
import { describePreviewError } from './describePreviewError.ts'
import { libraryExtractionStatusText, locatorDisplayLabel } from './documentLabels.ts'

/**
 * Segments asked for in one read.
 */
const pageSize = 100

interface Text {
  segments: ContentSegment[]
  status: ExtractionStatus
  /**
   * Where the next read starts; null when nothing is left, which also hides the button.
   */
  nextOffset: number | null
}

/** The text that was found in a document of the library. */
export function ExtractedSegments({ reference }: { reference: LibraryReference }) {
  const { itemId } = reference
  const [text, setText] = useState<Text | null>(null)
  const { run, running, failure } = useAction<'read' | 'open' | 'retry'>()
  const { preview } = useConversations()

  // Offset 0 is the first page. The caller's key mounts this component anew for another reference,
  // so pages of two documents don't mix.
  const read = (offset: number) =>
    run(
      'read',
      async () => {
        const answer = await BridgeClient.readLibrary(itemId, offset, pageSize)
        // Adds to what is already shown, so each offset must be read once only: reading 0 again
        // would double the first 100 segments. The status is that of the latest answer.
        setText((known) => ({
          segments: [...(known?.segments ?? []), ...answer.segments],
          status: answer.item.extractionStatus,
          nextOffset: answer.nextOffset,
        }))
      },
      describePreviewError,
    )
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once; the user asks for more.
  useEffect(() => void read(0), [])

  // Replaces the document in the preview with the linked one, which also lifts an earlier
  // dismissal for this conversation.
  const openItem = (linkedId: string) =>
    run(
      'open',
      async () => preview.open(await BridgeClient.previewLibraryItem(linkedId)),
      describePreviewError,
    )

  const retry = () =>
    run(
      'retry',
      async () => {
        await BridgeClient.retryLibraryItem(itemId)
        // Set here without another read. The text for 'queued' replaces that for 'failed', and the
        // button goes with it.
        setText((known) => known && { ...known, status: 'queued' })
      },
      describePreviewError,
    )

  // Holds before the first answer and also for an answer without segments. Once there are
  // segments, a failure is shown below them instead, and the text stays readable.
  if (!text?.segments.length) {
    if (failure) return <DocumentPreviewStatus tone="error">{failure}</DocumentPreviewStatus>
    return (
      <DocumentPreviewStatus>
        {text ? libraryExtractionStatusText[text.status] : 'Preparing preview…'}
        {text?.status === 'failed' && (
          <Button small disabled={running !== null} onClick={retry}>
            Try again
          </Button>
        )}
      </DocumentPreviewStatus>
    )
  }
  return (
    <ScrollArea className={styles.text}>
      <Segments reference={reference} segments={text.segments} onOpenItem={openItem} />
      {text.nextOffset !== null && (
        <Button disabled={running === 'read'} onClick={() => read(text.nextOffset!)}>
          {running === 'read' ? 'Loading…' : 'Load more'}
        </Button>
      )}
      {failure && <Notice tone="danger">{failure}</Notice>}
    </ScrollArea>
  )
}

interface SegmentsProps {
  reference: LibraryReference
  segments: ContentSegment[]
  onOpenItem: (itemId: string) => void
}

function Segments({ reference, segments, onOpenItem }: SegmentsProps) {
  const { contentKind, mediaType } = reference
  // Joined before rendering, so that Markdown running across segments is parsed as one document.
  const whole = segments.map(({ text }) => text).join('\n')
  if (mediaType === 'text/markdown')
    return <MarkdownView markdown={whole} onLibraryItem={onOpenItem} />
  if (contentKind === 'text' || contentKind === 'code')
    return (
      <pre className={styles.plain} data-code={contentKind === 'code' || undefined}>
        {whole}
      </pre>
    )
  // Other kinds keep their segments apart, each under the place it was found.
  return segments.map(({ segmentId, locator, text }) => (
    <section key={segmentId} className={styles.segment}>
      <h3>{locatorDisplayLabel(locator)}</h3>
      <p className={styles.plain}>{text}</p>
    </section>
  ))
}
