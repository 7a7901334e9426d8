/*
 * Picks at most one notice about a document's unsaved draft. The early returns rank the cases: no
 * draft, deleted file, draft not being edited, then conflict. Their order decides which notice
 * wins when several hold.
 */
import { Button } from '../elements/Button.tsx'
import { Notice } from '../elements/Notice.tsx'
import { DraftConflict } from './DraftConflict.tsx'
import type { useDocumentEditing } from './useDocumentEditing.ts'

interface Props {
  /** The text that the file has now. */
  current: string
  editing: ReturnType<typeof useDocumentEditing>
  isGone: boolean
}

/** What the user should know about their unsaved text. */
export function DraftNotices({ current, editing, isGone }: Props) {
  const { draft, isEditing, isConflicting, keepMine, discard } = editing
  if (!draft) return null
  // Comes before the conflict test, because a deleted file has no new text to take.
  if (isGone) {
    return (
      <Notice tone="warning" title="This memory was deleted while you were writing">
        Your draft is still here. Save it as a new memory to keep it.
      </Notice>
    )
  }
  // A conflict stays unmentioned here; it shows once the user edits again.
  if (!isEditing) {
    const discardButton = (
      <Button small onClick={discard}>
        Discard draft
      </Button>
    )
    return (
      <Notice action={discardButton}>
        Your unsaved draft is kept. Edit this memory to go on with it.
      </Notice>
    )
  }
  if (!isConflicting) return null
  return (
    <DraftConflict current={current} draft={draft.text} onKeepMine={keepMine} onTakeNew={discard} />
  )
}
