/*
 * Draws the form for an edit of priorities that the parent holds. Each keystroke goes up through
 * onChange as a new edit and comes back as a prop, so the fields keep no text of their own.
 */
import { useId } from 'react'
import type { Priority } from '../../../../shared/records/workingPicture.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { TextArea } from '../../shell/elements/TextArea.tsx'
import { TextField } from '../../shell/elements/TextField.tsx'
import type { PriorityEdit } from './usePriorityEdit.ts'
import styles from './WorkingPictureContent.module.css'

interface Props {
  edit: PriorityEdit
  isSaving: boolean
  onChange: (edit: PriorityEdit) => void
  /**
   * Takes no argument, since the parent has received each change already.
   */
  onSave: () => void
  onCancel: () => void
}

export function PriorityEditor({ edit, isSaving, onChange, onSave, onCancel }: Props) {
  const { priorities } = edit
  const formId = useId()
  // Copies the edit, its list and the one priority concerned; the other priorities and the edit's
  // other fields are carried over as they are.
  const change = (id: string, changes: Partial<Priority>) =>
    onChange({
      ...edit,
      priorities: priorities.map((one) => (one.id === id ? { ...one, ...changes } : one)),
    })
  // Text of spaces alone counts as missing, since it trims to ''. An empty list has nothing
  // missing.
  const isMissing = priorities.some(({ title, nextAction }) => !title.trim() || !nextAction.trim())
  return (
    <form
      id={formId}
      className={styles.editor}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault()
        // Repeats the conditions of the save button, so that a submit event that comes by another
        // way than a press is held to them too.
        if (!isSaving && !isMissing) onSave()
      }}
    >
      <ol>
        {priorities.map(({ id, title, nextAction }, index) => (
          <li key={id}>
            <TextField
              label={`Priority ${index + 1}`}
              autoFocus={index === 0}
              maxLength={300}
              dir="auto"
              value={title}
              onChange={({ target }) => change(id, { title: target.value })}
            />
            <TextArea
              label="Next action"
              maxLength={1000}
              rows={2}
              dir="auto"
              value={nextAction}
              onChange={({ target }) => change(id, { nextAction: target.value })}
            />
          </li>
        ))}
      </ol>
      <div className={styles.actions}>
        <Button type="submit" kind="primary" busy={isSaving} disabled={isSaving || isMissing}>
          Save priorities
        </Button>
        <Button kind="quiet" onClick={onCancel}>
          Cancel edit
        </Button>
      </div>
    </form>
  )
}
