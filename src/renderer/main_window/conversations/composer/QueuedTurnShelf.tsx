/*
 * Lists the queued messages above the composer, with controls to run, guide, edit or remove them.
 * The list, the edit under way and the busy flags live in the queue's store; the components read
 * them and call the queue, which refreshes the list after a change. A message that is still on its
 * way to the queue comes from useOutgoing instead and is drawn last, without controls. While one
 * message is being guided, the edit and remove buttons of the others are disabled.
 */
import { CornerDownRight, Paperclip, Pencil, Trash2, X } from 'lucide-react'
import { type KeyboardEvent, useEffect, useRef } from 'react'
import type { QueuedMessage } from '../../../../shared/records/conversations.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { useConversations } from '../ConversationController.ts'
import styles from './QueuedTurnShelf.module.css'
import { useOutgoing } from './useOutgoing.ts'

/**
 * With five messages the collapsed shelf shows two, and its button reads "+3 queued".
 */
const shownAtFirst = 2

interface Props {
  /** The conversation is being answered. */
  isAnswering: boolean
  /** Another message is being sent. */
  isBusy: boolean
}

/** The messages that wait for their turn, on the upper edge of the composer. */
export function QueuedTurnShelf({ isAnswering, isBusy }: Props) {
  const { queue } = useConversations()
  const { messages, isExpanded, editing, guiding, isStarting } = queue.use()
  // Not in messages yet, so it is added to the count in the heading by hand: two waiting and one
  // arriving make 3.
  const arriving = useOutgoing().find(({ isQueued }) => isQueued) ?? null
  // An arriving message is enough to show the shelf, so the first one queued appears before the
  // queue has it.
  if (messages.length === 0 && !arriving) return null
  const shown = isExpanded ? messages : messages.slice(0, shownAtFirst)
  // Leaves out the arriving message, which is always drawn. It is 0 once expanded, which is why
  // the button below also tests isExpanded: otherwise there would be no way to collapse the list.
  const hidden = messages.length - shown.length

  // "Run next" appears only when nothing is being answered or guided, and "Guide now" only during
  // an answer. The guided message keeps its button, reading "Guiding…", even if the answer ends
  // first.
  return (
    <section aria-label="Queued messages" className={styles.shelf}>
      <header>
        <CornerDownRight size={14} aria-hidden />
        <h2>
          Queued <span>{messages.length + Number(arriving !== null)}</span>
        </h2>
        {!isAnswering && !guiding && (
          <Button
            kind="quiet"
            small
            disabled={isBusy || isStarting}
            onClick={() => queue.runNext()}
          >
            Run next
          </Button>
        )}
      </header>
      <ul>
        {shown.map((queued) => (
          <li key={queued.id}>
            <CornerDownRight size={14} aria-hidden />
            {editing?.id === queued.id ? (
              <EditedMessage text={editing.text} />
            ) : (
              <>
                <MessageText message={queued} />
                {(isAnswering || guiding === queued.id) && (
                  <Button
                    kind="quiet"
                    small
                    disabled={guiding !== null}
                    onClick={() => queue.guide(queued.id)}
                  >
                    {guiding === queued.id ? 'Guiding…' : 'Guide now'}
                  </Button>
                )}
                <IconButton
                  small
                  label="Edit queued message"
                  title="Edit"
                  icon={<Pencil size={15} strokeWidth={1.75} />}
                  disabled={guiding !== null}
                  onClick={() => queue.edit(queued)}
                />
                <IconButton
                  small
                  label="Remove queued message"
                  title="Remove"
                  icon={<Trash2 size={15} strokeWidth={1.75} />}
                  disabled={guiding !== null}
                  onClick={() => queue.remove(queued.id)}
                />
              </>
            )}
          </li>
        ))}
        {arriving && (
          <li aria-busy className={styles.arriving}>
            <CornerDownRight size={14} aria-hidden />
            <MessageText message={{ prompt: arriving.text, contexts: arriving.contexts }} />
          </li>
        )}
      </ul>
      {(hidden > 0 || isExpanded) && (
        <Button kind="quiet" small onClick={() => queue.setExpanded(!isExpanded)}>
          {isExpanded ? 'Show less' : `+${hidden} queued`}
        </Button>
      )}
    </section>
  )
}

/**
 * Takes just two fields, so that an arriving message, which is no QueuedMessage, can be drawn too.
 * A blank prompt is replaced by a label.
 */
function MessageText({ message }: { message: Pick<QueuedMessage, 'prompt' | 'contexts'> }) {
  const { prompt, contexts } = message
  return (
    <>
      <p>{prompt.trim() || 'Attachment only'}</p>
      {contexts.length > 0 && (
        <span title={`${contexts.length} attached`} className={styles.attached}>
          <Paperclip size={13} aria-hidden /> {contexts.length}
        </span>
      )}
    </>
  )
}

/**
 * The text is held in the queue's store, since saveEdit reads it from there. Each edit mounts this
 * anew within the entry of its message.
 */
function EditedMessage({ text }: { text: string }) {
  const { queue } = useConversations()
  const field = useRef<HTMLTextAreaElement>(null)
  // Runs once, on mounting, and puts the cursor behind the last character. If it ran on each
  // change of text, typing in the middle would throw the cursor to the end.
  useEffect(() => {
    const { value } = field.current!
    field.current!.focus()
    field.current!.setSelectionRange(value.length, value.length)
  }, [])

  const press = (event: KeyboardEvent) => {
    const { key, shiftKey, nativeEvent } = event
    // Only Escape and a plain Enter go further. Shift+Enter still breaks the line, and an Enter
    // that confirms a character in an input method doesn't save.
    if (nativeEvent.isComposing || (key !== 'Escape' && (key !== 'Enter' || shiftKey))) return
    event.preventDefault()
    // The field stays open if saving fails, or if the text was changed while the request was under
    // way.
    if (key === 'Enter') void queue.saveEdit()
    else queue.cancelEdit()
  }

  return (
    <>
      <textarea
        ref={field}
        aria-label="Edit queued message"
        rows={1}
        value={text}
        onChange={(event) => queue.writeEdit(event.target.value)}
        onKeyDown={press}
      />
      <Button kind="quiet" small onClick={() => queue.saveEdit()}>
        Save
      </Button>
      <IconButton
        small
        label="Cancel editing queued message"
        title="Cancel"
        icon={<X size={15} />}
        onClick={() => queue.cancelEdit()}
      />
    </>
  )
}
