/*
 * Chooses the buttons below an open document from its state, its draft and the running action. A
 * document that is gone offers only to drop its draft or save it as new. Otherwise the left place
 * holds Undo or Trash, and the right one the editing buttons, a reason why the text is fixed, or
 * Edit. The work itself is done by the editing and actions objects from the parent.
 */
import { Trash2, Undo2 } from 'lucide-react'
import type { MouseEvent } from 'react'
import type { MemoryDocument } from '../../../../shared/memory/memoryDocument.ts'
import { Button } from '../elements/Button.tsx'
import { MemoryEditor } from './MemoryDocumentViewer.tsx'
import styles from './OpenDocument.module.css'
import type { useDocumentActions } from './useDocumentActions.ts'
import type { useDocumentEditing } from './useDocumentEditing.ts'

interface Props {
  document: MemoryDocument
  isGone: boolean
  editing: ReturnType<typeof useDocumentEditing>
  actions: ReturnType<typeof useDocumentActions>
  canUndo: boolean
}

export function DocumentButtons({ document, isGone, editing, actions, canUndo }: Props) {
  const { draft, isEditing, isConflicting } = editing
  // Any running action blocks the buttons that start another one. Cancel is the exception: it is
  // locked only during a save.
  const isBusy = actions.running !== null
  const isSaving = actions.running === 'save'
  // Comes before all else, so neither Undo nor Trash is offered for a document that no longer
  // exists.
  if (isGone) {
    return (
      <div className={styles.buttons}>
        <Button kind="quiet" onClick={editing.discard}>
          Discard draft
        </Button>
        <Button kind="primary" busy={isSaving} disabled={isBusy} onClick={actions.saveAsNew}>
          Save as a new memory
        </Button>
      </div>
    )
  }
  const fixedText = whyTextIsFixed(document)
  // A task gets no Trash button, but Undo still appears when there is something to undo.
  const isTask = document.frontmatter.recordRole === 'obligation'
  return (
    <div className={styles.buttons} onClickCapture={ignoreSecondPress}>
      {canUndo ? (
        <Button kind="quiet" icon={<Undo2 size={16} />} disabled={isBusy} onClick={actions.undo}>
          Undo
        </Button>
      ) : (
        !isTask && (
          <Button
            kind="quiet"
            icon={<Trash2 size={16} />}
            disabled={isBusy || draft !== undefined}
            title={draft && 'Save or discard your draft first'}
            onClick={actions.trash}
          >
            Trash
          </Button>
        )
      )}
      {isEditing ? (
        <>
          <Button disabled={isSaving} onClick={editing.stop}>
            Cancel
          </Button>
          <Button
            kind="primary"
            busy={isSaving}
            disabled={isBusy || !draft || isConflicting}
            onClick={actions.save}
          >
            {isSaving ? 'Saving…' : 'Save revision'}
          </Button>
        </>
      ) : fixedText ? (
        <p>{fixedText}</p>
      ) : (
        <Button
          kind="primary"
          onClick={editing.start}
          onPointerEnter={MemoryEditor.load}
          onFocus={MemoryEditor.load}
        >
          Edit memory
        </Button>
      )}
    </div>
  )
}

/** These buttons take each other's places: a double click on "Undo" must not end in the trash. */
function ignoreSecondPress(event: MouseEvent) {
  // The browser counts quick clicks in detail: 1 for the first, 2 for the second. Because the
  // container listens in the capture phase, the second click is stopped before it reaches the
  // button that has just appeared. A press by keyboard has 0 and passes.
  if (event.detail > 1) event.stopPropagation()
}

/** Why the application would refuse any edit of this document's text. */
function whyTextIsFixed({ kind, frontmatter }: MemoryDocument) {
  // Checked first, so a task gets this answer whatever its kind.
  if (frontmatter.recordRole === 'obligation')
    return 'Tasks must be changed through the task controls.'
  // Gives false for other kinds, which lets the buttons fall through to "Edit memory".
  return kind === 'journal' && 'Journal records are append-only'
}
