/*
 * Reads one note by its id and renders its title and markdown, or a loading or unavailable text
 * until there is something to show. Once the read has an answer, the region takes keyboard focus.
 */
import { useEffect, useRef } from 'react'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { MarkdownView } from '../../shell/reader/MarkdownView.tsx'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import styles from './MaintenanceDecisionDetail.module.css'

/** A note as it is now, where the user decides about it. */
export function NotePreview({ documentId }: { documentId: string }) {
  const region = useRef<HTMLElement>(null)
  const { value: note, failure } = useRefreshed(`note ${documentId}`, () =>
    BridgeClient.readMemory(documentId),
  )
  // A failed read counts as an answer too, so the unavailable text also receives focus.
  const isThere = note !== undefined || failure !== null
  // The effect depends on the boolean, not on the note, so a later re-read with new text doesn't
  // pull focus back here.
  useEffect(() => {
    if (isThere) region.current!.focus()
  }, [isThere])
  return (
    <section ref={region} tabIndex={-1} aria-label="Latest note" className={styles.preview}>
      {failure ? (
        <p>This memory is no longer available. You can leave this recommendation unchanged.</p>
      ) : note ? (
        <>
          <h4>{note.title}</h4>
          <MarkdownView markdown={note.markdown} />
        </>
      ) : (
        <p role="status">Loading memory…</p>
      )}
    </section>
  )
}
