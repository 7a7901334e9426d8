/*
 * Lays out everything around the message being written and connects the parts through the
 * controller's stores. Typed, dictated, dropped and picked input ends up in the shared message,
 * and useSending derives from the current state whether it can be written, sent or stopped.
 * Failures take the way back: they are put into the message and appear in the notice above the
 * field. The component also has the catalogs of models and skills read whenever it is in front and
 * the AI behind them changes.
 */
import { Square } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useConnectionRevision } from '../../shell/ai/connection/RuntimeConnectionContext.ts'
import { UsageCompactButton } from '../../shell/ai/usage/UsageCompactButton.tsx'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { decodeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { useConversations } from '../ConversationController.ts'
import { AddInformation } from './AddInformation.tsx'
import styles from './ConversationComposer.module.css'
import { appendDictatedText } from './dictation/appendDictatedText.ts'
import {
  DictationButtons,
  DictationError,
  DictationStatus,
} from './dictation/DictationControls.tsx'
import { useDictation } from './dictation/useDictation.ts'
import { IncludedInformation } from './IncludedInformation.tsx'
import { MemoryPicker } from './MemoryPicker.tsx'
import { MessageField } from './MessageField.tsx'
import { ModelReasoningPicker } from './ModelReasoningPicker.tsx'
import { QueuedTurnShelf } from './QueuedTurnShelf.tsx'
import { ReturnedMessage } from './ReturnedMessage.tsx'
import { SendButton } from './SendButton.tsx'
import { useDroppedFiles } from './useDroppedFiles.ts'
import { useSending } from './useSending.ts'
import type { WrittenMessage } from './WrittenMessage.ts'

interface Props {
  /** It is in front. */
  active: boolean
}

/** Where the next message is written. */
export function ConversationComposer({ active }: Props) {
  const { transcript, library, message, aiChoice, priorities } = useConversations()
  // Null while the conversation has no id yet, which gives a dictation key such as
  // "null:active:true" below.
  const conversationId = transcript.use((state) => state.conversationId)
  const scope = library.use((state) => state.scope)
  const failure = message.use((state) => state.failure)
  const question = priorities.use((state) => state.question)
  const { providerId, connectionId } = aiChoice.use((state) => state.profile)
  const [isPickingMemory, setPickingMemory] = useState(false)
  // The drop handlers are spread on the whole section, so files can be dropped beside the field
  // too, on the notices or the queue.
  const { isDragging, dropping } = useDroppedFiles()
  // The first argument joins conversation, scope and visibility into one string, so a change in
  // any of the three gives the hook a different value.
  const { dictation, isBusy: isDictating } = useDictation(
    `${conversationId}:${scope}:${active}`,
    (text) => {
      // The text is read from the store when the dictated words arrive. The text of an earlier
      // render would be out of date by then, and writing it back would drop what was typed in the
      // meantime.
      message.write(appendDictatedText(message.use.getState().text, text))
      message.focus()
    },
  )
  // Called after useDictation because sending depends on whether dictation is under way. While it
  // is, the send button is left out unless there is an answer to stop.
  const sending = useSending(isDictating)
  // Here stoppable is the id of a run and not a flag: it shows the stop button and is what
  // cancelRun receives.
  const { isWritable, isSending, answering, stoppable } = sending

  const revision = useConnectionRevision(providerId)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another AI offers something else.
  useEffect(() => {
    // A change of provider or connection empties the catalogs in AiChoice, and this effect fills
    // them again. Without those two among its dependencies, the catalogs would stay null after a
    // switch between connections of the same provider. Running it too often costs little, since
    // readCatalogs returns early when both are ready or a read is under way. Behind another page
    // nothing is read until the composer is active again.
    if (active) void aiChoice.readCatalogs(revision)
  }, [active, aiChoice, providerId, connectionId, revision])

  return (
    <section aria-label="Message composer" className={styles.composer} {...dropping}>
      {/* Above the field, which then stays where it is. */}
      <div className={styles.notices}>
        <DictationError dictation={dictation} />
        {failure && (
          <Notice tone="danger" onClose={() => message.fail(null)}>
            {failure}
          </Notice>
        )}
        <ReturnedMessage />
      </div>
      {question && (
        <div className={styles.discussion}>
          <div>
            <strong>{question}</strong>
            <p>You can type, paste a message, or attach supporting material.</p>
          </div>
          <Button
            kind="quiet"
            small
            aria-label="Close priority discussion"
            onClick={() => priorities.close()}
          >
            Cancel
          </Button>
        </div>
      )}
      <QueuedTurnShelf isAnswering={answering !== null} isBusy={isSending} />
      <div className={styles.box} data-dragging={isDragging || undefined}>
        {isPickingMemory && <MemoryPicker onClose={() => setPickingMemory(false)} />}
        <IncludedInformation />
        <div className={styles.row}>
          <AddInformation disabled={!isWritable} onPickMemory={() => setPickingMemory(true)} />
          <MessageField
            disabled={!isWritable}
            // While an answer is written, a skill would only begin later.
            offersSkills={isWritable && answering === null}
            onSend={sending.send}
          />
          <DictationButtons dictation={dictation} disabled={isSending || !isWritable} />
          {stoppable && (
            <IconButton
              label="Stop response"
              title="Stop response and keep queued messages"
              icon={<Square size={14} fill="currentColor" />}
              onClick={() => stopAnswer(stoppable, message)}
            />
          )}
          {(!isDictating || stoppable) && <SendButton {...sending} />}
        </div>
      </div>
      <div className={styles.meta}>
        {isDictating ? (
          <DictationStatus dictation={dictation} />
        ) : (
          <p>{isDragging ? 'Drop to add files' : sending.hint}</p>
        )}
        <UsageCompactButton />
        <ModelReasoningPicker disabled={isSending} />
      </div>
    </section>
  )
}

/**
 * Catches its own failures, because the click handler doesn't wait for the promise and a rejection
 * would go unhandled.
 */
async function stopAnswer(runId: string, message: WrittenMessage) {
  try {
    await BridgeClient.cancelRun(runId)
  } catch (error) {
    // Decoded first, since the code decides whether the user hears of it: "not-found" is dropped,
    // and other failures show their message in the notice above the field.
    const failure = decodeBridgeError(error)
    // Otherwise the answer has just ended by itself.
    if (failure.code !== 'not-found') message.fail(failure.message)
  }
}
