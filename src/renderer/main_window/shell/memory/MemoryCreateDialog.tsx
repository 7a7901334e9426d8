/*
 * Asks for a title and notes and creates a memory of the given kind from them. Submitting builds
 * the Markdown, sends it over the bridge, waits for the new document to be listed and then tells
 * the caller. A failure leaves the dialog open with the text still in its fields. Requests to
 * close that come from AppDialog pass through a warning first, while Cancel and the header call
 * onClose directly.
 */
import { type SyntheticEvent, useRef, useState } from 'react'
import type { MemoryKind } from '../../../../shared/memory/memoryDocument.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { AppDialog, DialogBody, DialogFooter, DialogHeader } from '../elements/AppDialog.tsx'
import { Button } from '../elements/Button.tsx'
import { Notice } from '../elements/Notice.tsx'
import { TextArea } from '../elements/TextArea.tsx'
import { TextField } from '../elements/TextField.tsx'
import { useAction } from '../state/useAction.ts'
import { listNewDocument } from './listNewDocument.ts'
import styles from './MemoryCreateDialog.module.css'
import { memoryKindLabel } from './memoryKinds.ts'

interface Props {
  kind: MemoryKind
  onClose: () => void
  /**
   * Called once the new document has been listed, and not at all if the action was aborted.
   */
  onCreated: () => void
}

export function MemoryCreateDialog({ kind, onClose, onCreated }: Props) {
  const [title, setTitle] = useState('')
  const [notes, setNotes] = useState('')
  const { run, running, failure } = useAction()
  // Blocks both closing through AppDialog and a second submission while the first is under way.
  const isCreating = running !== null
  const titleField = useRef<HTMLInputElement>(null)
  const label = memoryKindLabel(kind)

  // A stray key or press must not cost the user what is written: the first one only warns.
  const written = title + notes
  // Holds the exact text the user was warned about, not just a flag, so any later edit makes the
  // warning lapse.
  const [warnedOf, setWarnedOf] = useState('')
  // With "Ann" written, the first request stores "Ann" and shows the warning, and a second one
  // closes. If the user types on to "Anna" in between, the texts differ and the next request warns
  // again. Empty fields close at once.
  const leave = () => (!written || written === warnedOf ? onClose() : setWarnedOf(written))

  const create = (event: SyntheticEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    return run('create', async (signal) => {
      // The title becomes the first heading and the notes lose their outer blank space: "Ann" with
      // " Met today " gives "# Ann", an empty line, then "Met today" and a line end.
      const markdown = `# ${title}\n\n${notes.trim()}\n`
      const { documentId } = await BridgeClient.createMemory({ kind, title, markdown })
      await listNewDocument(documentId)
      // The user may have closed this dialog meanwhile, and be writing in the next one.
      if (!signal.aborted) onCreated()
    })
  }

  return (
    <AppDialog
      ariaLabel={`Create ${label}`}
      initialFocusRef={titleField}
      closeDisabled={isCreating}
      onRequestClose={leave}
    >
      <form className={styles.form} onSubmit={create}>
        <DialogHeader eyebrow={`New ${label}`} title="Create a canonical owner" onClose={onClose} />
        <DialogBody>
          <TextField
            ref={titleField}
            label="Title"
            value={title}
            onChange={(event) => setTitle(event.target.value)}
          />
          <TextArea
            label="Notes"
            rows={8}
            value={notes}
            onChange={(event) => setNotes(event.target.value)}
          />
          {failure && <Notice tone="danger">{failure}</Notice>}
          {written && written === warnedOf && (
            <Notice tone="warning">Press Escape again to discard what you have written.</Notice>
          )}
        </DialogBody>
        <DialogFooter>
          <Button onClick={onClose}>Cancel</Button>
          <Button
            type="submit"
            kind="primary"
            busy={isCreating}
            disabled={isCreating || !title.trim()}
          >
            {isCreating ? 'Creating…' : 'Create memory'}
          </Button>
        </DialogFooter>
      </form>
    </AppDialog>
  )
}
