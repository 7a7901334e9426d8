/*
 * Lays out the feedback form: category, description, attachments, diagnostic logs and the reports
 * already handed over. useFeedback holds the data and does the work; the parts below receive its
 * whole result and pick what they need. A single busy flag disables the fields while an action
 * runs. Sending needs a description that is not blank, but it does not need a connection, because
 * the hook then keeps the report and says so.
 */
import { Paperclip, X } from 'lucide-react'
import {
  type ClipboardEvent,
  type FormEvent,
  type RefObject,
  use,
  useEffect,
  useId,
  useRef,
} from 'react'
import {
  FeedbackLimits,
  type ListedFeedbackAttachment,
} from '../../../../../shared/records/feedback.ts'
import { DialogBody, DialogFooter } from '../../elements/AppDialog.tsx'
import { Button } from '../../elements/Button.tsx'
import { Checkbox } from '../../elements/Checkbox.tsx'
import { IconButton } from '../../elements/IconButton.tsx'
import { Notice } from '../../elements/Notice.tsx'
import { SegmentedControl } from '../../elements/SegmentedControl.tsx'
import { TextArea } from '../../elements/TextArea.tsx'
import { AnnouncementsContext } from '../announcements/AnnouncementsContext.ts'
import styles from './FeedbackForm.module.css'
import { FeedbackReports } from './FeedbackReports.tsx'
import { formatFileSize } from './feedbackFiles.ts'
import { LogPreviewDialog } from './LogPreviewDialog.tsx'
import { useFeedback } from './useFeedback.ts'
import { useLogPreview } from './useLogPreview.ts'

const categories = [
  { value: 'problem', label: 'Problem' },
  { value: 'suggestion', label: 'Suggestion' },
  { value: 'question', label: 'Question' },
] as const

/**
 * Taken from the hook itself, so a change to what it returns shows up as a type error in the parts
 * that use it.
 */
type Feedback = ReturnType<typeof useFeedback>

interface Props {
  /**
   * Belongs to the dialog, which gives it the first focus; the form returns focus to it after a
   * paste.
   */
  descriptionRef: RefObject<HTMLTextAreaElement | null>
}

export function FeedbackForm({ descriptionRef }: Props) {
  // The feed of announcements tells whether this copy is signed in. Until its first answer the
  // form counts as connected.
  const isConnected = use(AnnouncementsContext).inbox?.availability !== 'signed-out'
  const feedback = useFeedback(isConnected)
  const { state, draft, busy, error, notice, edit, send } = feedback
  // Spaces alone count as blank. Besides blocking the send button, this decides whether a refused
  // report may be taken back, since that replaces the draft.
  const isBlank = !draft.description.trim()

  // The send button sits in the footer, outside the form element, and submits it through this id.
  const formId = useId()
  const form = useRef<HTMLFormElement>(null)

  // What came of it stands above the fields, which may be out of sight by then.
  useEffect(() => {
    // The form is rendered whenever this effect runs, so the ref is set.
    if (error || notice) form.current!.scrollIntoView({ block: 'start' })
  }, [error, notice])

  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault()
    send()
  }
  // Text on its own carries no files and is pasted the usual way. With files on the clipboard the
  // default paste is stopped and the files become attachments.
  const paste = async (event: ClipboardEvent) => {
    const files = [...event.clipboardData.files]
    if (files.length === 0) return
    event.preventDefault()
    // Waiting matters, because a disabled field cannot take focus. The animation frame after it
    // gives React time to enable the field again.
    await feedback.addFiles(files)
    // The field was disabled meanwhile, but whoever pastes a picture wants to write on.
    requestAnimationFrame(() => descriptionRef.current?.focus())
  }

  return (
    <>
      <DialogBody>
        <form id={formId} ref={form} className={styles.form} onSubmit={submit}>
          {error && <Notice tone="danger">{error}</Notice>}
          {notice && <Notice>{notice}</Notice>}
          {!isConnected && !notice && (
            <Notice>
              This copy of Tavrin is not connected to Haldrin’s service, so a report cannot be sent.
              What you write is kept on this device.
            </Notice>
          )}
          <SegmentedControl
            label="Category"
            options={categories}
            value={draft.category}
            disabled={busy}
            onChange={(category) => edit({ category })}
          />
          <TextArea
            ref={descriptionRef}
            label="Description"
            required
            rows={6}
            maxLength={12_000}
            value={draft.description}
            disabled={busy}
            onChange={(event) => edit({ description: event.target.value })}
            onPaste={paste}
          />
          <Attachments {...feedback} />
          <Logs {...feedback} />
        </form>
        {state !== null && state.pending.length > 0 && (
          <FeedbackReports
            reports={state.pending}
            canRevise={!busy && isBlank}
            onRevise={feedback.revise}
          />
        )}
      </DialogBody>
      <DialogFooter>
        <Button type="submit" form={formId} kind="primary" disabled={busy || isBlank}>
          {busy ? 'Saving…' : 'Send feedback'}
        </Button>
      </DialogFooter>
    </>
  )
}

/**
 * Before the state has loaded, the list is taken as empty. The button knows only the limit on the
 * number of files; sizes are checked when files are added.
 */
function Attachments({ state, busy, chooseFiles, removeFile }: Feedback) {
  const attachments: ListedFeedbackAttachment[] = state?.attachments ?? []
  return (
    <section className={styles.attachments} aria-label="Attachments">
      <div>
        <h3>Attachments</h3>
        <p>Paste screenshots here or add up to five files.</p>
      </div>
      <Button
        small
        icon={<Paperclip size={14} aria-hidden />}
        disabled={busy || attachments.length >= FeedbackLimits.count}
        onClick={chooseFiles}
      >
        Add files
      </Button>
      {attachments.length > 0 && (
        <ul>
          {attachments.map(({ id, name, bytes }) => (
            <li key={id}>
              <span>{name}</span>
              <small>{formatFileSize(bytes)}</small>
              <IconButton
                label={`Remove ${name}`}
                icon={<X size={14} />}
                small
                disabled={busy}
                onClick={() => removeFile(id)}
              />
            </li>
          ))}
        </ul>
      )}
      <small>Images, PDFs, text, and Office files; 5 MB each, 10 MB total with diagnostics.</small>
    </section>
  )
}

/**
 * Offers the switch for the logs and a preview of them. Viewing needs logs that can be gathered
 * now, while the switch also works for logs attached earlier.
 */
function Logs({
  state,
  busy,
  availability,
  includesLogs,
  toggleLogs,
  attachLogs,
  setError,
}: Feedback) {
  // Given the form's own attachLogs and setError, the preview works on this same report, and its
  // failures can appear above the fields.
  const preview = useLogPreview({ attachLogs, setError })
  const viewButton = useRef<HTMLButtonElement>(null)
  const isUnavailable = availability === 'unavailable'
  // Logs that are already attached keep the switch usable, so that they can still be taken off.
  // With 'unavailable' and hasDiagnostic true this is false: the switch works, but "View logs"
  // stays disabled.
  const areMissing = isUnavailable && !state?.hasDiagnostic
  return (
    <div className={styles.logs}>
      <Checkbox
        role="switch"
        label="Include diagnostic logs"
        description={areMissing ? 'Logs unavailable' : 'Last 24 hours'}
        checked={includesLogs}
        disabled={busy || availability === 'loading' || areMissing}
        onChange={(event) => toggleLogs(event.target.checked)}
      />
      <Button
        ref={viewButton}
        small
        disabled={busy || preview.busy || !includesLogs || isUnavailable}
        onClick={preview.open}
      >
        {preview.busy ? 'Preparing…' : 'View logs'}
      </Button>
      {preview.page && (
        <LogPreviewDialog {...preview} page={preview.page} returnFocusRef={viewButton} />
      )}
    </div>
  )
}
