/*
 * Loads one task into a dialog, lets its text, due date and notes be edited, and saves only the
 * differences. The dialog owns loading and closing; the form owns the fields and reports upwards
 * whether it is saving and whether something is unsaved, which decides if closing is blocked or
 * first asks. Each save carries the revision the edit was based on. When a conflict or an unclear
 * outcome is reported, saving stays off until the task is loaded again.
 */
import { Plus, X } from 'lucide-react'
import { type FormEvent, useCallback, useEffect, useState } from 'react'
import { isSameJson } from '../../../../shared/isSameJson.ts'
import {
  type ObligationPatch,
  type ObligationView,
  obligationPatchSchema,
} from '../../../../shared/records/tasks.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { decodeBridgeError, describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import {
  AppDialog,
  DialogBody,
  DialogFooter,
  DialogHeader,
} from '../../shell/elements/AppDialog.tsx'
import { Button } from '../../shell/elements/Button.tsx'
import { ConfirmDialog } from '../../shell/elements/ConfirmDialog.tsx'
import { DateField } from '../../shell/elements/DateField.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { LoadingPanel } from '../../shell/elements/LoadingPanel.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { TextArea } from '../../shell/elements/TextArea.tsx'
import { TextField } from '../../shell/elements/TextField.tsx'
import { useAction } from '../../shell/state/useAction.ts'
import styles from './TaskEditorDialog.module.css'

interface Props {
  taskId: string
  onClose: () => void
  /** The task was saved. */
  onSaved: () => unknown
}

/**
 * The form is keyed by id and revision, so loading a newer revision mounts a new form with fresh
 * fields. A save doesn't touch the task held here; the key stays the same, and the form remains
 * with its success message.
 */
export function TaskEditorDialog({ taskId, onClose, onSaved }: Props) {
  const { task, failure, load } = useLoadedTask(taskId)
  const [isSaving, setSaving] = useState(false)
  const [isChanged, setChanged] = useState(false)
  const [isLeaving, setLeaving] = useState(false)
  // Unsaved changes first bring up the question; only its confirmation, or a form without changes,
  // closes the dialog.
  const close = () => (isChanged ? setLeaving(true) : onClose())
  return (
    <AppDialog ariaLabel="Edit task" size="small" closeDisabled={isSaving} onRequestClose={close}>
      <DialogHeader title="Edit task" closeDisabled={isSaving} onClose={close} />
      {task ? (
        <TaskEditorForm
          key={`${task.obligationId} ${task.revision}`}
          task={task}
          onSaving={setSaving}
          onChanged={setChanged}
          onReload={load}
          onSaved={onSaved}
        />
      ) : (
        <DialogBody>
          {failure ? (
            <Notice tone="danger" action={<Button onClick={load}>Try again</Button>}>
              {failure}
            </Notice>
          ) : (
            <LoadingPanel>Loading task…</LoadingPanel>
          )}
        </DialogBody>
      )}
      {isLeaving && (
        <ConfirmDialog
          title="Discard your unsaved changes?"
          actionLabel="Discard changes"
          onConfirm={async () => onClose()}
          onClose={() => setLeaving(false)}
        >
          The task stays as it was saved last.
        </ConfirmDialog>
      )}
    </AppDialog>
  )
}

/** Read once: what is typed belongs to the task as it was then. */
function useLoadedTask(taskId: string) {
  const [task, setTask] = useState<ObligationView | null>(null)
  const { run, failure } = useAction<'load'>()
  // The effect below depends on this function. A new one on each render would make it read the
  // task again after every render.
  const load = useCallback(
    () =>
      run('load', async (signal) => {
        const loaded = await BridgeClient.getObligation(taskId)
        // An answer to a reading that was called off must not replace the task that is shown.
        if (!signal.aborted) setTask(loaded)
      }),
    [run, taskId],
  )
  // `void` drops the result, since React takes what an effect returns for its cleanup function.
  useEffect(() => void load(), [load])
  return { task, failure, load }
}

interface FormProps {
  task: ObligationView
  onSaving: (isSaving: boolean) => void
  /** Something was typed that isn't saved. */
  onChanged: (isChanged: boolean) => void
  /** Reads the task again, for which the fields are given up. */
  onReload: () => void
  onSaved: () => unknown
}

/**
 * Only stops the adding of notes; a task that already has more is shown in full.
 */
const mostNotes = 50

function TaskEditorForm({ task, onSaving, onChanged, onReload, onSaved }: FormProps) {
  // The state last confirmed by the bridge, against which changes are measured. It moves on with
  // each save: if revision 3 was loaded and the save returns revision 4, the next save sends 4.
  // With the `task` prop it would send 3 again.
  const [saved, setSaved] = useState(task)
  const [fields, setFields] = useState(() => fieldsOf(task))
  const [message, setMessage] = useState<{ text: string; isFailure: boolean } | null>(null)
  const [isConflict, setConflict] = useState(false)
  const { run, running } = useAction<'save'>()
  const { text, date, notes } = fields
  // Blanks around the text don't count, so 'Pay rent ' equals a saved 'Pay rent'. Notes are
  // compared as typed, so a newly added empty note does count.
  const isChanged = !isSameJson({ ...fields, text: text.trim() }, fieldsOf(saved))
  useEffect(() => onChanged(isChanged), [onChanged, isChanged])
  const change = (change: Partial<typeof fields>) => setFields({ ...fields, ...change })
  // `with` returns a copy; the notes in the state are never changed in place.
  const changeNote = (index: number, note: string) => change({ notes: notes.with(index, note) })

  const save = (event: FormEvent) => {
    event.preventDefault()
    // On invalid input `data` is undefined, and the save ends here with a message before any
    // request.
    const { data: patch } = obligationPatchSchema.safeParse(buildPatch(saved, fields))
    if (!patch) {
      const text = 'Check the task text, date, and notes before saving.'
      return setMessage({ text, isFailure: true })
    }
    setMessage(null)
    return run('save', async () => {
      // Blocks closing until the request and the owner's refresh are over.
      onSaving(true)
      try {
        const { obligation } = await BridgeClient.updateObligation(
          saved.obligationId,
          saved.revision,
          patch,
        )
        setSaved(obligation)
        // The fields take the returned values too, so that nothing counts as changed and closing
        // no longer asks.
        setFields(fieldsOf(obligation))
        // `tellOwner` turns a failed refresh into a message. If it threw, the catch below would
        // report a saved task as not saved.
        setMessage({ text: await tellOwner(onSaved), isFailure: false })
      } catch (error) {
        const { code } = decodeBridgeError(error)
        // In both cases the revision in hand may be outdated, so the save button stays disabled
        // and the notice offers to load the task. After other errors the user can simply try
        // again.
        setConflict(code === 'conflict' || code === 'uncertain-outcome')
        const text = code === 'conflict' ? conflictText : describeBridgeError(error)
        setMessage({ text, isFailure: true })
      }
      // Reached after success and failure alike, because the catch lets no error through.
      onSaving(false)
    })
  }

  return (
    <form className={styles.form} onSubmit={save}>
      <DialogBody>
        <TextField
          label="Task"
          required
          maxLength={500}
          value={text}
          onChange={({ target }) => change({ text: target.value })}
        />
        <DateField
          label="Due date"
          className={styles.date}
          value={date}
          onChange={(date) => change({ date })}
        />
        <fieldset className={styles.notes}>
          <legend>Review notes</legend>
          {notes.map((note, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a note is nothing but its text and its place.
            <div key={index} className={styles.note}>
              <TextArea
                label={`Note ${index + 1}`}
                hiddenLabel
                rows={2}
                maxLength={2000}
                value={note}
                onChange={({ target }) => changeNote(index, target.value)}
              />
              <IconButton
                label={`Remove note ${index + 1}`}
                icon={<X size={16} />}
                small
                onClick={() => change({ notes: notes.toSpliced(index, 1) })}
              />
            </div>
          ))}
          <Button
            kind="quiet"
            small
            icon={<Plus size={14} aria-hidden />}
            disabled={notes.length >= mostNotes}
            onClick={() => change({ notes: [...notes, ''] })}
          >
            Add note
          </Button>
        </fieldset>
        {message && (
          <Notice
            tone={message.isFailure ? 'danger' : 'good'}
            action={
              isConflict && (
                <Button small onClick={onReload}>
                  Load current task
                </Button>
              )
            }
          >
            {message.text}
          </Notice>
        )}
      </DialogBody>
      <DialogFooter>
        <Button
          type="submit"
          kind="primary"
          disabled={running !== null || isConflict || !isChanged || !text.trim()}
        >
          {running ? 'Saving…' : 'Save changes'}
        </Button>
      </DialogFooter>
    </form>
  )
}

const conflictText =
  'This task changed while you were editing. Load the current task before making another change. Your unsaved text is still shown below.'

/**
 * Waits for the owner whether it returns a promise or not, and always yields a text.
 */
async function tellOwner(onSaved: () => unknown) {
  try {
    await onSaved()
    return 'Task saved.'
  } catch {
    return 'Task saved. Reopen the list to refresh it.'
  }
}

/**
 * Brings a task into the shape of the fields, with '' for no due date and an empty list for absent
 * notes. Typed and saved values are both compared in this shape, so a missing value and an empty
 * field are equal.
 */
const fieldsOf = ({ text, due, reviewNotes = [] }: ObligationView) => ({
  text,
  date: due?.date ?? '',
  notes: [...reviewNotes],
})

/** Only what has changed. */
function buildPatch(saved: ObligationView, { text, date, notes }: ReturnType<typeof fieldsOf>) {
  const before = fieldsOf(saved)
  const patch: ObligationPatch = {}
  if (text.trim() !== before.text) patch.text = text.trim()
  if (date !== before.date) {
    // The dialog edits only the day. A task due at 09:00 that moves to another day stays due at
    // 09:00 in its time zone; without an earlier due date both are null. Clearing the day removes
    // the whole due entry.
    const { time = null, timezone = null } = saved.due ?? {}
    patch.due = date ? { date, time, timezone } : null
    // Else the task would stay on the day for which it was planned.
    if (date && saved.scheduledFor) patch.scheduledFor = null
  }
  // Compared before blank notes are dropped: adding an empty note to ['a'] sends ['a'], and a note
  // that was emptied is thereby removed. Notes that remain keep their blanks at the ends.
  if (!isSameJson(notes, before.notes)) patch.reviewNotes = notes.filter((note) => note.trim())
  return patch
}
