import { type SyntheticEvent, useRef, useState } from 'react'
import type { MemoryKind } from '../../../../shared/memory/memoryDocument.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { describeBridgeError } from '../client/bridgeErrors.ts'
import { AppDialog, DialogBody, DialogFooter, DialogHeader } from '../elements/AppDialog.tsx'
import { Button } from '../elements/Button.tsx'
import { Notice } from '../elements/Notice.tsx'
import { TextArea } from '../elements/TextArea.tsx'
import { TextField } from '../elements/TextField.tsx'
import { listNewDocument } from './listNewDocument.ts'
import styles from './MemoryCreateDialog.module.css'
import { memoryKindLabel } from './memoryKinds.ts'

interface Props {
  kind: MemoryKind
  onClose: () => void
  onCreated: () => void
}

export function MemoryCreateDialog({ kind, onClose, onCreated }: Props) {
  const [title, setTitle] = useState('')
  const [notes, setNotes] = useState('')
  const [isCreating, setCreating] = useState(false)
  const [failure, setFailure] = useState<string | null>(null)
  const titleField = useRef<HTMLInputElement>(null)
  const label = memoryKindLabel(kind)

  const create = async (event: SyntheticEvent) => {
    event.preventDefault()
    setCreating(true)
    setFailure(null)
    try {
      const markdown = `# ${title}\n\n${notes.trim()}\n`
      const { documentId } = await BridgeClient.createMemory({ kind, title, markdown })
      await listNewDocument(documentId)
      onCreated()
    } catch (error) {
      setFailure(describeBridgeError(error))
      setCreating(false)
    }
  }

  return (
    <AppDialog
      ariaLabel={`Create ${label}`}
      initialFocusRef={titleField}
      closeDisabled={isCreating}
      // A press beside the dialog must not cost the user what is written in it.
      closeOnBackdrop={!title && !notes}
      onRequestClose={onClose}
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
