/*
 * Shows one document in the drawer, either to read or in the editor, with its facts above and its
 * notices and buttons below. The hooks divide the work: useDocumentEditing holds the draft,
 * useDocumentActions runs saving and accepting on top of it, and useLinks follows links to other
 * documents. Keys pressed in the drawer pass through here first while editing, so that Escape
 * leaves the editor before it can close the drawer.
 */
import { type KeyboardEvent, type ReactNode, useCallback, useState } from 'react'
import type { MemoryDocument } from '../../../../shared/memory/memoryDocument.ts'
import { Notice } from '../elements/Notice.tsx'
import { StatusPill } from '../elements/StatusPill.tsx'
import { MarkdownView } from '../reader/MarkdownView.tsx'
import { useAppStore } from '../state/AppStore.ts'
import { DocumentButtons } from './DocumentButtons.tsx'
import { DraftNotices } from './DraftNotices.tsx'
import { DrawerFrame } from './DrawerFrame.tsx'
import { findLinkedDocument } from './findLinkedDocument.ts'
import { MemoryDocumentViewer } from './MemoryDocumentViewer.tsx'
import { MemoryTrustStamp } from './MemoryTrustStamp.tsx'
import styles from './OpenDocument.module.css'
import { useDocumentActions } from './useDocumentActions.ts'
import { useDocumentEditing } from './useDocumentEditing.ts'
import { useDocumentFindings } from './useDocumentFindings.ts'

interface Props {
  document: MemoryDocument
  /** It was just chosen. */
  isOpening: boolean
  /** The file was deleted while the user was writing. */
  isGone: boolean
  reload: () => Promise<MemoryDocument | null>
  /**
   * A token, as opposed to null, is what makes undo available in the buttons.
   */
  undoToken: string | null
  onUndoToken: (token: string | null) => void
  /** What the user should know before anything else. */
  children: ReactNode
}

/** A document to read, to change and to put away. */
export function OpenDocument({ document, isOpening, isGone, children, ...needs }: Props) {
  const editing = useDocumentEditing(document)
  // Comes after useDocumentEditing because it works on that draft. The rest of the props, reload
  // and the undo token with its setter, go straight to it.
  const actions = useDocumentActions({ document, editing, ...needs })
  const findings = useDocumentFindings(document)
  const { missingLink, followLink, forgetLink } = useLinks(document)
  const { frontmatter, revision, markdown } = document
  const isSaving = actions.running === 'save'

  // Leaves alone a key that something inside has already handled. Ctrl+S or Cmd+S is taken even
  // when there is nothing to save, which keeps the browser's own save away.
  const pressWhileEditing = (event: KeyboardEvent) => {
    if (event.defaultPrevented || !editing.isEditing) return
    const isSave = event.key === 's' && (event.ctrlKey || event.metaKey)
    if (!isSave && event.key !== 'Escape') return
    // The next Escape closes the drawer.
    event.preventDefault()
    // Escape ends the editing. Saving needs a draft, and is held back while the draft conflicts or
    // the file is gone.
    if (!isSave) editing.stop()
    else if (editing.draft && !editing.isConflicting && !isGone) actions.save()
  }

  const footer = (
    <footer className={styles.foot}>
      {children}
      {missingLink && !editing.isEditing && (
        <Notice onClose={forgetLink}>There is no memory named “{missingLink}” yet.</Notice>
      )}
      {actions.failure && (
        <Notice tone="danger" onClose={actions.forgetFailure}>
          {actions.failure}
        </Notice>
      )}
      {!isSaving && <DraftNotices current={markdown} editing={editing} isGone={isGone} />}
      <DocumentButtons
        document={document}
        isGone={isGone}
        editing={editing}
        actions={actions}
        canUndo={needs.undoToken !== null}
      />
    </footer>
  )
  // The editor takes its text only when it is mounted, so the key makes a new one when the base of
  // the draft changes; the text from then on flows only outwards, through onChange. It is inert
  // during a save, so nothing can be typed that the save would miss. For an addendum the finalized
  // text stays readable below it.
  return (
    <DrawerFrame
      document={document}
      isOpening={isOpening}
      isEditing={editing.isEditing}
      footer={footer}
      onKeyDown={pressWhileEditing}
    >
      <div className={styles.facts}>
        {typeof frontmatter.status === 'string' && <StatusPill>{frontmatter.status}</StatusPill>}
        <p>Revision {revision.slice(0, 8)}</p>
        <MemoryTrustStamp
          document={document}
          findings={findings}
          // Whoever writes needs the room for the text.
          isOpen={!editing.isEditing}
          isAccepting={actions.running === 'accept'}
          onAccept={actions.accept}
        />
      </div>
      {editing.isEditing ? (
        <div className={styles.editor} inert={isSaving}>
          {editing.isAddendum && <p>This meeting is finalized. What you write is added to it.</p>}
          <MemoryDocumentViewer
            key={editing.base}
            editing
            markdown={editing.text}
            onChange={editing.change}
          />
          {editing.isAddendum && <MarkdownView markdown={markdown} />}
        </div>
      ) : (
        <MemoryDocumentViewer markdown={withoutTitle(document)} onWikilink={followLink} />
      )}
    </DrawerFrame>
  )
}

/**
 * Looks a link's target up among all documents, and keeps the target's name for a notice if there
 * is none. A link that is found clears an earlier notice.
 */
function useLinks(document: MemoryDocument) {
  const [missingLink, setMissingLink] = useState<string | null>(null)
  const followLink = useCallback(
    async (target: string) => {
      // The function and not its result, so that each call reads the present state. What was read
      // before the wait would lack the loaded documents and a changed selection.
      const store = useAppStore.getState
      if (!store().hasAllDocuments) await store().loadDocuments(true)
      const { documents, hasAllDocuments, selectedId, followLink } = store()
      // The shell says why there is no list. Or the user has gone on.
      if (!hasAllDocuments || selectedId !== document.id) return
      // The followLink called next is the store's, which takes an id; the one being defined here
      // takes the target as written in the text.
      const linked = findLinkedDocument(documents, target, document)
      if (linked) followLink(linked.id)
      setMissingLink(linked ? null : target)
    },
    [document],
  )
  return { missingLink, followLink, forgetLink: () => setMissingLink(null) }
}

/** The drawer's head already shows the title, which most documents begin with. */
function withoutTitle({ markdown, title }: MemoryDocument) {
  // With the title “Plan”, the text “# Plan”, a line break and “Go” becomes “Go”. “## Plan”
  // doesn't match, as a space or tab must follow the first sign, and “# Plans” matches but differs
  // from the title, so both stay. Without a match both parts are empty, and even an empty title
  // then cuts nothing off.
  const [heading = '', words = ''] = /^\s*#[ \t]+(.*?)[ \t]*(?:\r?\n|$)/.exec(markdown) ?? []
  return words === title ? markdown.slice(heading.length) : markdown
}
