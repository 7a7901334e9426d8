/*
 * Shows the questions of one interaction as a form and sends the answers back to the run. An
 * answer, typed or picked from the options, goes both into the local state and into the
 * transcript's `writtenAnswers`, from which a panel that is mounted again takes it up. Sending
 * needs an answer to every question. After a success the form stays locked for as long as the
 * panel is there.
 */
import { type FormEvent, useEffect, useRef, useState } from 'react'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { TextField } from '../../shell/elements/TextField.tsx'
import { useAction } from '../../shell/state/useAction.ts'
import { useConversations } from '../ConversationController.ts'
import type { EventOf } from './ConversationTurnView.ts'
import styles from './RuntimeQuestionPanel.module.css'

/** What the assistant asks the user before it goes on. */
export function RuntimeQuestionPanel({ event }: { event: EventOf<'interaction'> }) {
  const { runId, requestId, questions } = event
  const { transcript } = useConversations()
  const { writtenAnswers } = transcript
  const form = useRef<HTMLFormElement>(null)
  // What is typed next is the answer, unless the user is at something else.
  useEffect(() => {
    const focused = document.activeElement
    const isFree =
      focused === document.body || (focused instanceof HTMLTextAreaElement && !focused.value)
    // Focus scrolls a field into view, so someone who reads further up is left where they are.
    if (isFree && transcript.isAtEnd) form.current!.querySelector('input')?.focus()
  }, [transcript])
  // Read at the first render only. Another request gets its own panel through the `key` in
  // `ConversationTurn`.
  const [answers, setAnswers] = useState(() => writtenAnswers.get(requestId) ?? {})
  const [isTaken, setTaken] = useState(false)
  const { run, running, failure } = useAction()
  // `isTaken` keeps the form locked once the call has succeeded, so the same answers aren't sent
  // again. After a failure it is still false, and the user can try once more.
  const isSending = running !== null || isTaken
  // Blanks alone are no answer, though what is sent keeps its outer spaces.
  const isComplete = questions.every(({ id }) => answers[id]?.trim())
  const answer = (id: string, text: string) => {
    const written = { ...answers, [id]: text }
    setAnswers(written)
    writtenAnswers.set(requestId, written)
  }

  const submit = (submitting: FormEvent) => {
    submitting.preventDefault()
    if (!isComplete || isSending) return
    // Each answer goes as a list of one: “Yes” to the question q1 becomes `{ q1: ['Yes'] }`. The
    // assertion rests on the check of `isComplete` above.
    const all = questions.map(({ id }) => [id, [answers[id]!]])
    void run(
      'answer',
      async () => {
        await BridgeClient.respondToRuntimeInteraction(runId, requestId, Object.fromEntries(all))
        // The question goes when the run goes on.
        setTaken(true)
        // Comes after the call, so that a failed one leaves the draft for a later panel.
        writtenAnswers.delete(requestId)
      },
      () => 'This answer could not be submitted. The work may have stopped.',
    )
  }

  return (
    <form ref={form} className={styles.panel} onSubmit={submit}>
      {questions.map(({ id, title, options }) => (
        <fieldset key={id} disabled={isSending}>
          <legend>{title}</legend>
          {options.length > 0 && (
            <div className={styles.options}>
              {options.map((option) => (
                <Button
                  key={option}
                  small
                  aria-pressed={answers[id] === option}
                  onClick={() => answer(id, option)}
                >
                  {option}
                </Button>
              ))}
            </div>
          )}
          <TextField
            label={title}
            hiddenLabel
            autoComplete="off"
            maxLength={20_000}
            value={answers[id] ?? ''}
            onChange={(event) => answer(id, event.target.value)}
          />
        </fieldset>
      ))}
      <Button type="submit" kind="primary" disabled={!isComplete || isSending}>
        {isSending ? 'Continuing…' : 'Continue'}
      </Button>
      {failure && <p role="alert">{failure}</p>}
    </form>
  )
}
