/*
 * Shows one LinkedIn conversation in a dialog, with a suggested reply that can be edited, saved,
 * regenerated and copied. Stored changes run through edit, which adds the revisions of the
 * conversation on display, so that a request tells which state it was made for. useDraft keeps
 * typed text apart from the stored draft. While such text is unsaved, the other edits are locked
 * and closing asks first.
 */
import { Copy, ExternalLink, RefreshCw } from 'lucide-react'
import { useState } from 'react'
import type {
  LinkedInEditRequest,
  LinkedInThreadReview,
} from '../../../../shared/records/linkedIn.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import {
  AppDialog,
  DialogBody,
  DialogFooter,
  DialogHeader,
} from '../../shell/elements/AppDialog.tsx'
import { Button } from '../../shell/elements/Button.tsx'
import { ConfirmDialog } from '../../shell/elements/ConfirmDialog.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { TextArea } from '../../shell/elements/TextArea.tsx'
import { useCopying } from '../../shell/helpers/useCopying.ts'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import { isHandled } from './conversationCategory.ts'
import styles from './LinkedInConversationReader.module.css'
import type { LinkedInMessagesControls } from './useLinkedInRoutine.ts'

interface Props {
  thread: LinkedInThreadReview
  /** The selected account's profile address. */
  account: string
  controls: LinkedInMessagesControls
  onClose: () => void
}

type Revisions = Pick<LinkedInEditRequest, 'expectedRevision' | 'sourceRevision'>

/** One conversation, with the reply that is suggested. Nothing is sent from here. */
export function LinkedInConversationReader({ thread, account, controls, onClose }: Props) {
  const { isBusy, error, change, perform } = controls
  const { evidence, judgment, draftEdited, muted } = thread
  const { url, sender } = evidence
  const draft = useDraft(thread)
  // Copies what stands in the field, whether it has been saved or not.
  const copying = useCopying(draft.text)
  // One state serves both questions, so the two confirmations cannot be open together.
  const [question, setQuestion] = useState<'discard' | 'replace' | null>(null)
  // Unsaved text blocks the other edits, because they would change the conversation while the
  // draft still rests on its earlier state. Copying and opening LinkedIn stay possible.
  const isLocked = isBusy || draft.isChanged

  // The extra fields are spread last, so that save can replace the current revisions with those
  // from the start of the typing.
  const edit = (action: LinkedInEditRequest['action'], fields: Partial<LinkedInEditRequest> = {}) =>
    change(() =>
      BridgeClient.editLinkedIn({ account, url, action, ...revisionsOf(thread), ...fields }),
    )
  const save = async () => {
    // If the typing began at edit revision 3 and the conversation now has 4, the draft is sent
    // with 3, so that the newer state does not pass unnoticed.
    const isSaved = await edit('draft', { draft: draft.text, ...draft.base })
    // On success the field follows the stored draft again. On failure the text stays, and the next
    // save carries the revisions on display by then.
    if (isSaved) draft.settle()
    else draft.rebase()
  }
  // Both the dialog's own close request and the header button come through here, so neither gets
  // past the question about unsaved text.
  const close = () => (draft.isChanged ? setQuestion('discard') : onClose())

  return (
    <AppDialog
      ariaLabel={`LinkedIn conversation with ${sender}`}
      size="medium"
      closeDisabled={isBusy}
      onRequestClose={close}
    >
      <DialogHeader
        title={sender}
        closeLabel="Close conversation"
        closeDisabled={isBusy}
        onClose={close}
      >
        {judgment?.reason}
      </DialogHeader>
      <DialogBody className={styles.messages}>
        <Messages thread={thread} />
      </DialogBody>
      <div className={styles.reply}>
        {error && <Notice tone="danger">{error}</Notice>}
        <TextArea
          label="Suggested reply"
          rows={5}
          maxLength={5000}
          value={draft.text}
          onChange={({ target }) => draft.type(target.value)}
        />
        <div className={styles.actions}>
          <Button disabled={isBusy || !draft.isChanged} onClick={save}>
            Save draft
          </Button>
          <Button
            icon={<RefreshCw size={16} aria-hidden />}
            disabled={isLocked}
            onClick={() => (draftEdited ? setQuestion('replace') : edit('regenerate'))}
          >
            Regenerate
          </Button>
          <Button
            kind="primary"
            icon={<Copy size={16} aria-hidden />}
            disabled={!draft.text}
            onClick={copying.copy}
          >
            {copying.state === 'copied' ? 'Copied' : 'Copy'}
          </Button>
        </div>
        <span role="status" className="visuallyHidden">
          {copying.message}
        </span>
      </div>
      <DialogFooter>
        <Button kind="quiet" disabled={isLocked} onClick={() => edit(muted ? 'unmute' : 'mute')}>
          {muted ? 'Unmute' : 'Mute conversation'}
        </Button>
        <Button kind="quiet" disabled={isLocked} onClick={() => edit('snooze')}>
          Remind me tomorrow
        </Button>
        <Button disabled={isLocked} onClick={() => edit(isHandled(thread) ? 'restore' : 'done')}>
          {isHandled(thread) ? 'Restore' : 'Done'}
        </Button>
        <Button
          icon={<ExternalLink size={16} aria-hidden />}
          disabled={isBusy}
          onClick={() => perform(() => BridgeClient.openLinkedIn(url))}
        >
          Open in LinkedIn
        </Button>
      </DialogFooter>
      {question === 'discard' && (
        <ConfirmDialog
          title="Discard your unsaved draft changes?"
          actionLabel="Discard"
          onConfirm={async () => onClose()}
          onClose={() => setQuestion(null)}
        >
          What you have typed since the last save will be lost.
        </ConfirmDialog>
      )}
      {question === 'replace' && (
        <ConfirmDialog
          title="Replace your edited draft with a new suggestion?"
          actionLabel="Replace"
          onConfirm={() => edit('regenerate')}
          onClose={() => setQuestion(null)}
        >
          Your own words stay until the new suggestion is there.
        </ConfirmDialog>
      )}
    </AppDialog>
  )
}

/**
 * Messages keep the order of the evidence. The direction decides whether “You” or the sender's
 * name is shown, and is also set as a data attribute.
 */
function Messages({ thread }: { thread: LinkedInThreadReview }) {
  const format = useTimeFormat()
  return (
    <ol>
      {thread.evidence.messages.map(({ id, direction, sender, at, text }) => (
        <li key={id} data-direction={direction}>
          <p className={styles.facts}>
            <strong>{direction === 'outgoing' ? 'You' : sender}</strong>
            <time dateTime={at}>{format(at, 'dateTime')}</time>
          </p>
          <p className={styles.text} dir="auto">
            {text}
          </p>
        </li>
      ))}
    </ol>
  )
}

/**
 * The names shift here: editRevision is sent as expectedRevision, and the plain revision of the
 * conversation as sourceRevision.
 */
const revisionsOf = ({ editRevision, revision }: LinkedInThreadReview): Revisions => ({
  expectedRevision: editRevision,
  sourceRevision: revision,
})

/** Follows the stored draft until the user types. */
function useDraft(thread: LinkedInThreadReview) {
  // Null means untouched, whereas an empty text is an edit: a cleared field stays empty and does
  // not fall back to the stored draft. Typing the original words again still counts as changed.
  const [edit, setEdit] = useState<{ text: string; base: Revisions | null } | null>(null)
  return {
    text: edit?.text ?? thread.draft,
    isChanged: edit !== null,
    /** The conversation as it was when the typing began. */
    base: edit?.base ?? revisionsOf(thread),
    // Later keystrokes keep the first base, and also the null left by rebase, since the test is
    // for the edit and not for its base. Taking new revisions on each keystroke would hide a
    // change that came in during the typing.
    type: (text: string) => setEdit({ text, base: edit ? edit.base : revisionsOf(thread) }),
    settle: () => setEdit(null),
    /** The user has been told that the conversation changed: the next save is meant for what they see. */
    rebase: () => setEdit((known) => known && { ...known, base: null }),
  }
}
