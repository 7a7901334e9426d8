/*
 * Shows a document as a card with a picture, a name and buttons to preview it, open it in another
 * program or show it in its folder. The preview is left to the caller. The other two go over the
 * bridge through `useAction`, whose `running` and `failure` drive the labels and the line below.
 * The thumbnail is loaded apart from them, and an icon stands in for it as long as there is none.
 */
import { FileText } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { ArtifactReference } from '../../../../shared/records/runs.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { useAction } from '../../shell/state/useAction.ts'
import styles from './DeliverableCard.module.css'

interface Props {
  reference: ArtifactReference
  onPreview: (reference: ArtifactReference) => void
}

/**
 * `refused` is for a call that was answered, but with no; `failed` is for one that threw.
 */
const openFailures = {
  refused: 'The document could not be opened. Try Open preview instead.',
  failed: 'The document could not be opened. It may have moved or changed since this response.',
}
const showFailures = {
  refused: 'The file could not be shown in its folder.',
  failed:
    'The file could not be shown in its folder. It may have moved or changed since this response.',
}

/** A document that the assistant has made, changed or shown. */
export function DeliverableCard({ reference, onPreview }: Props) {
  const { displayName } = reference
  const { run, running, failure, setFailure } = useAction<'open' | 'show'>()
  // Hooks must run on every render, so a reference without `itemId` passes null where the call
  // can't be skipped.
  const thumbnail = useLibraryThumbnail('itemId' in reference ? reference : null)
  // References to library items may lack `artifactKind`, hence the `in` before the comparison.
  const isFile = 'artifactKind' in reference && reference.artifactKind === 'file'

  const open = () =>
    run(
      'open',
      async () => {
        const { opened } = await BridgeClient.openConversationArtifact(reference)
        // The call itself went through, so there is no error to catch, and the refusal must be set
        // by hand.
        if (!opened) setFailure(openFailures.refused)
      },
      () => openFailures.failed,
    )
  const show = () =>
    run(
      'show',
      async () => {
        // The button is drawn for files only. This check narrows the type of `reference` for the
        // call below.
        if (!isFile) return
        const { revealed } = await BridgeClient.revealConversationFile(reference)
        if (!revealed) setFailure(showFailures.refused)
      },
      () => showFailures.failed,
    )

  return (
    <section className={styles.card} aria-label={`Document: ${displayName}`}>
      <div className={styles.tile} aria-hidden>
        {thumbnail ? (
          <img src={thumbnail} alt="" draggable={false} />
        ) : (
          <FileText size={18} strokeWidth={1.75} />
        )}
      </div>
      <div className={styles.name}>
        <strong title={reference.relativePath}>{displayName}</strong>
        <small>{caption(reference)}</small>
      </div>
      <div className={styles.actions}>
        <Button
          small
          aria-label={`Open preview of ${displayName}`}
          onClick={() => onPreview(reference)}
        >
          Open preview
        </Button>
        <Button kind="quiet" small disabled={running === 'open'} onClick={open}>
          {running === 'open' ? 'Opening…' : 'Open in default app'}
        </Button>
        {isFile && (
          <Button kind="quiet" small disabled={running === 'show'} onClick={show}>
            {running === 'show' ? 'Showing…' : 'Show in folder'}
          </Button>
        )}
      </div>
      {failure && (
        <p role="alert" className={styles.failure}>
          {failure}
        </p>
      )}
    </section>
  )
}

/**
 * A library item is a plain “Document”. A memory document adds its title, as in “Updated ·
 * Travel”, while a file has the word alone.
 */
function caption(reference: ArtifactReference) {
  if (!('artifactKind' in reference)) return 'Document'
  const text = { created: 'Created', updated: 'Updated', shown: 'Document' }[reference.operation]
  return reference.artifactKind === 'memory' ? `${text} · ${reference.title}` : text
}

/** A small picture of a library item, once there is one. */
function useLibraryThumbnail(item: { itemId: string; revision: string } | null) {
  const [thumbnail, setThumbnail] = useState<string | null>(null)
  // The effect depends on these two strings and not on the object, so an equal reference in a new
  // object doesn't load the picture again.
  const { itemId, revision } = item ?? {}
  // biome-ignore lint/correctness/useExhaustiveDependencies: another revision looks different.
  useEffect(() => {
    // Otherwise the picture of the item before would stand beside the new name until the answer
    // comes, or for good if none does.
    setThumbnail(null)
    if (!itemId) return
    // Each run of the effect has its own flag. If item B follows A and A's answer comes last, it
    // is dropped and B keeps its picture.
    let isWanted = true
    BridgeClient.libraryThumbnail(itemId).then(
      (answer) => isWanted && setThumbnail(answer.dataUrl),
      // The card does without it.
      () => {},
    )
    return () => {
      isWanted = false
    }
  }, [itemId, revision])
  return thumbnail
}
