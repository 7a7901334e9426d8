/*
 * Draws the reply to a thread: its recipients, the mode, the text box and the buttons that
 * prepare, copy, clear or save it. It holds no text of its own, for each change goes to the
 * ReplyEditor, whose store gives back the body, the mode and the messages. While the store names a
 * running action, the controls are locked, except for Copy. The same name tells when clearing has
 * ended, so that the focus can return to the text box.
 */
import { Sparkles } from 'lucide-react'
import { useEffect, useRef } from 'react'
import type {
  EmailThreadDetail,
  MailAddress,
  ReplyDraft,
  ReplyMode,
} from '../../../../shared/records/emailTriage.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { SegmentedControl } from '../../shell/elements/SegmentedControl.tsx'
import { TextArea } from '../../shell/elements/TextArea.tsx'
import styles from './ReplyDraftSection.module.css'
import type { ReplyEditor } from './ReplyEditor.ts'

interface Props {
  editor: ReplyEditor
  detail: EmailThreadDetail
}

const modes: { value: ReplyMode; label: string }[] = [
  { value: 'reply', label: 'Reply' },
  { value: 'reply-all', label: 'Reply all' },
]

/** The reply that is prepared here; nothing sends it. */
export function ReplyDraftSection({ editor, detail: { account, record } }: Props) {
  const { body, mode, draft, running, news, failure } = editor.use()
  const isBusy = running !== null
  // True when the saved draft belongs to another revision of the thread than the one loaded.
  // Without a draft there is nothing to compare. The button in the notice saves the reply again
  // together with the loaded revision.
  const hasChanged = draft !== null && draft.sourceRevision !== record.thread.sourceRevision
  const box = useFocusAfterClearing(running)
  // Clear and Copy appear for any text, while preparing and saving look at the trimmed one: a body
  // of two spaces shows Clear, Copy and "Prepare reply", and keeps "Save draft" disabled. Leaving
  // the text box saves at once instead of waiting for the editor's timer. The retry button passes
  // an empty job, because editor.act itself saves before it runs the job.
  return (
    <section aria-label="Reply draft" className={styles.reply}>
      <div className={styles.measure}>
        {hasChanged && (
          <div className={styles.changed} role="status">
            <p>
              The thread has changed. Review the latest messages above. Your reply is unchanged.
            </p>
            <Button small disabled={isBusy} onClick={() => editor.markReviewed()}>
              I’ve reviewed the latest messages
            </Button>
          </div>
        )}
        <header className={styles.head}>
          <h3>Reply draft</h3>
          {draft && <Recipients {...draft} />}
          <SegmentedControl
            label="Reply recipients"
            options={modes}
            value={mode}
            disabled={isBusy}
            onChange={(mode) => editor.type({ mode })}
          />
        </header>
        <div ref={box}>
          <TextArea
            label="Reply text"
            hiddenLabel
            className={styles.box}
            dir="auto"
            rows={9}
            maxLength={60_000}
            placeholder="Write a reply or ask Tavrin to prepare one…"
            value={body}
            // Disabled, it would lose the focus, and the user their place.
            readOnly={isBusy}
            aria-disabled={isBusy || undefined}
            onChange={({ target }) => editor.type({ body: target.value })}
            onBlur={editor.saveQuietly}
          />
        </div>
        <div className={styles.foot}>
          {/* Far from the others: a second press on "Prepare reply" would delete what it has brought. */}
          {body !== '' && (
            <Button
              kind="quiet"
              small
              title="Clear the local reply without changing your mailbox"
              disabled={isBusy}
              onClick={() => editor.clear()}
            >
              Clear draft
            </Button>
          )}
          <p role="status" className={styles.news}>
            {isBusy ? 'Working…' : news}
          </p>
          {body !== '' && (
            <Button small onClick={() => editor.copy()}>
              Copy
            </Button>
          )}
          {!body.trim() && (
            <Button
              kind="primary"
              small
              icon={<Sparkles size={15} aria-hidden />}
              busy={running === 'prepare'}
              disabled={isBusy}
              onClick={() => editor.prepare()}
            >
              {running === 'prepare' ? 'Preparing…' : 'Prepare reply'}
            </Button>
          )}
          {account.canSaveDraft && (
            <Button
              kind={body.trim() ? 'primary' : 'plain'}
              small
              busy={running === 'save'}
              disabled={isBusy || !body.trim()}
              onClick={() => editor.saveInMailbox()}
            >
              Save draft
            </Button>
          )}
        </div>
        {failure && (
          <div className={styles.failure}>
            <p role="alert">{failure}</p>
            <Button small disabled={isBusy} onClick={() => editor.act('retry', async () => {})}>
              Retry local save
            </Button>
          </div>
        )}
      </div>
    </section>
  )
}

const addresses = (people: MailAddress[]) => people.map(({ address }) => address).join(', ')

/**
 * The people come from the saved draft, so after a change of mode this line follows only once the
 * save is done. With x and y in to and z in cc it reads "To: x, y · Cc: z"; an empty cc drops the
 * second part.
 */
function Recipients({ to, cc }: Pick<ReplyDraft, 'to' | 'cc'>) {
  const text = `To: ${addresses(to)}${cc.length > 0 ? ` · Cc: ${addresses(cc)}` : ''}`
  return (
    <p className={styles.recipients} title={text}>
      {text}
    </p>
  )
}

/** The button that clears the reply goes away with it. */
function useFocusAfterClearing(running: string | null) {
  const box = useRef<HTMLDivElement>(null)
  // The action that was running when the effect last ran.
  const before = useRef(running)
  useEffect(() => {
    // Reacts to the step from "clear" to nothing. The editor also ends the action when clearing
    // fails, so the focus returns to the text box in that case too.
    if (before.current === 'clear' && running === null) {
      box.current!.querySelector('textarea')!.focus()
    }
    // Has to come after the test: set before it, the two values would be equal and the focus would
    // never return.
    before.current = running
  }, [running])
  return box
}
