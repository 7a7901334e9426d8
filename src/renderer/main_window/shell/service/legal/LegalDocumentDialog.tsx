/*
 * Shows one legal text in a dialog, with its effective date above and its version below. The kind
 * picks the whole entry from LegalDocuments, and the parent owns whether the dialog is there: the
 * header's button, the footer's button and the dialog's own close request all end in onClose.
 */
import { useId, useRef } from 'react'
import type { LegalDocumentKind } from '../../../../../shared/records/legal.ts'
import { AppDialog, DialogBody, DialogFooter, DialogHeader } from '../../elements/AppDialog.tsx'
import { Button } from '../../elements/Button.tsx'
import { MarkdownView } from '../../reader/MarkdownView.tsx'
import styles from './LegalDocumentDialog.module.css'
import { LegalDocuments } from './LegalDocuments.ts'

interface Props {
  kind: LegalDocumentKind
  onClose: () => void
}

export function LegalDocumentDialog({ kind, onClose }: Props) {
  const { title, version, effectiveDate, markdown } = LegalDocuments[kind]
  // Links the dialog to its title, so that the title becomes its accessible name.
  const titleId = useId()
  // Handed to the header, which attaches it, and to the dialog, which puts the first focus there.
  const closeButton = useRef<HTMLButtonElement>(null)
  return (
    <AppDialog ariaLabelledBy={titleId} initialFocusRef={closeButton} onRequestClose={onClose}>
      <DialogHeader
        eyebrow="Haldrin"
        title={title}
        titleId={titleId}
        closeLabel={`Close ${title}`}
        closeRef={closeButton}
        onClose={onClose}
      >
        Effective {effectiveDate}
      </DialogHeader>
      {/* A new document starts at its top. */}
      <DialogBody key={kind} className={styles.text}>
        <MarkdownView markdown={markdown} />
      </DialogBody>
      <DialogFooter>
        <span className={styles.version}>Version {version}</span>
        <Button kind="primary" onClick={onClose}>
          Done
        </Button>
      </DialogFooter>
    </AppDialog>
  )
}
