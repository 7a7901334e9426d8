/*
 * Shows a library document under a head with actions that hand it to the system, and below it the
 * medium itself, its extracted text or both. The actions go through the bridge and share one
 * failure notice, which stands above the document without replacing it. PDFs and most images are
 * shown alone; video and audio get a player with the extracted text beneath, and what remains is
 * shown as text.
 */
import { AudioLines, Ellipsis, ExternalLink, FolderOpen } from 'lucide-react'
import type { LibraryReference } from '../../../../shared/records/library.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { Menu } from '../../shell/elements/Menu.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { useAction } from '../../shell/state/useAction.ts'
import styles from './DocumentPreviewPanel.module.css'
import { describePreviewError } from './describePreviewError.ts'
import { documentKindLabel, documentTitleWithoutExtension } from './documentLabels.ts'
import { ExtractedSegments } from './ExtractedSegments.tsx'
import { PreviewHead } from './PreviewHead.tsx'
import { PdfPreview } from './pdf/PdfPreview.tsx'
import { libraryPreviewUrl } from './previewAddress.ts'

/** A document of the library. */
export function LibraryItemPreview({ reference }: { reference: LibraryReference }) {
  const { itemId, displayName, relativePath, mediaType } = reference
  const { run, failure, setFailure } = useAction()
  const reveal = () =>
    run(
      'reveal',
      async () => {
        // A refusal comes back as revealed: false and not as an error, so describePreviewError
        // never sees it and the message has to be set here.
        const { revealed } = await BridgeClient.revealLibraryItem(itemId)
        if (!revealed) setFailure('The document could not be revealed.')
      },
      describePreviewError,
    )
  const open = () =>
    run(
      'open',
      async () => {
        // As with revealing, opened: false is an ordinary answer and needs its own message.
        const { opened } = await BridgeClient.openLibraryItem(itemId)
        if (!opened) setFailure('The document could not be opened.')
      },
      describePreviewError,
    )
  // One icon for both places that offer this action, the button in the head and the entry in the
  // menu.
  const folder = <FolderOpen size={16} aria-hidden />
  return (
    <>
      <PreviewHead
        title={documentTitleWithoutExtension(displayName)}
        kind={documentKindLabel(mediaType, relativePath)}
        path={relativePath}
        actions={
          <>
            <Button kind="quiet" small icon={folder} className={styles.reveal} onClick={reveal}>
              Show in Folder
            </Button>
            <Menu
              label="More document options"
              items={[
                { label: 'Show in Folder', icon: folder, onChoose: reveal },
                {
                  label: 'Open in default app',
                  icon: <ExternalLink size={16} aria-hidden />,
                  onChoose: open,
                },
              ]}
              renderButton={(button) => (
                <IconButton
                  {...button}
                  label="More document options"
                  icon={<Ellipsis size={18} strokeWidth={1.75} />}
                />
              )}
            />
          </>
        }
      />
      {failure && (
        <Notice tone="danger" className={styles.failure}>
          {failure}
        </Notice>
      )}
      <LibraryMediaStage reference={reference} />
    </>
  )
}

/**
 * Tests run from the most specific to the general: the media type settles PDFs, then the content
 * kind settles images, and whatever is left reaches the text.
 */
function LibraryMediaStage({ reference }: { reference: LibraryReference }) {
  const { contentKind, displayName, locator, mediaType } = reference
  const url = libraryPreviewUrl(reference)
  // A reference that points to a page opens there: a locator of kind 'page' with page 7 starts at
  // 7. Without a locator, or with one of another kind, it starts at page 1.
  if (mediaType === 'application/pdf')
    return <PdfPreview sourceUrl={url} initialPage={locator?.kind === 'page' ? locator.page : 1} />
  // A drawing could bring in whatever it names; its text is harmless.
  if (contentKind === 'image' && mediaType !== 'image/svg+xml')
    return <img className={styles.picture} src={url} alt={displayName} />
  // An SVG matches neither player, so only its extracted text appears. For video and audio the
  // same component supplies the transcript.
  return (
    <>
      {contentKind === 'video' && (
        // biome-ignore lint/a11y/useMediaCaption: the transcript stands below.
        <video className={styles.film} src={url} controls preload="metadata" />
      )}
      {contentKind === 'audio' && (
        <div className={styles.sound}>
          <AudioLines size={24} strokeWidth={1.5} aria-hidden />
          <strong>{documentTitleWithoutExtension(displayName)}</strong>
          {/* biome-ignore lint/a11y/useMediaCaption: the transcript stands below. */}
          <audio src={url} controls preload="metadata" />
        </div>
      )}
      <ExtractedSegments reference={reference} />
    </>
  )
}
