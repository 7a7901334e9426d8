/*
 * Lays out one run in a fixed order: what the user wrote, the work, open questions, the answer,
 * documents and failures. It keeps no state of its own; everything comes from `turn` and the
 * callbacks are handed on. A search match is marked on the user's message or on the answer. The
 * component is memoised, so a change must arrive as a new `turn` object and not as an edit of the
 * old one.
 */
import { memo } from 'react'
import type { ArtifactReference, RunEvent } from '../../../../shared/records/runs.ts'
import styles from './ConversationTurn.module.css'
import type { ConversationTurnView } from './ConversationTurnView.ts'
import { DeliverableCard } from './DeliverableCard.tsx'
import { ResponseBlock } from './ResponseBlock.tsx'
import { RunEventRow } from './RunEventRow.tsx'
import { RuntimeQuestionPanel } from './RuntimeQuestionPanel.tsx'
import { TurnWork } from './TurnWork.tsx'
import { UserMessage } from './UserMessage.tsx'

interface Props {
  turn: ConversationTurnView
  /** The event of this run that a search found. */
  match: RunEvent | undefined
  /**
   * Already chosen for this run by the transcript, so neighbouring turns can bear different names.
   */
  assistantName: string
  onPreview: (reference: ArtifactReference) => void
  onOpenLibraryItem: (itemId: string) => void
}

/** A message of the user, and what the assistant made of it. */
export const ConversationTurn = memo(function ConversationTurn({
  turn,
  match,
  assistantName,
  onPreview,
  onOpenLibraryItem,
}: Props) {
  const { runId, userEvents, interactions, assistantText, assistantOccurredAt } = turn
  const matchingAnswer = match?.type === 'assistant' ? match : undefined
  // Compared by text, since the turn holds its answer as one string without event sequences. If
  // the answer is “A. B.” and “ B. ” was found, the answer itself is marked; if “C.” was found, it
  // gets a block of its own above. Empty text counts as contained, so no empty block appears.
  const isInAnswer =
    matchingAnswer !== undefined && assistantText.includes(matchingAnswer.text.trim())
  const response = { assistantName, onOpenLibraryItem }
  return (
    <article
      className={styles.turn}
      aria-label="Conversation turn"
      data-conversation-run-id={runId}
    >
      {userEvents.map((event) => (
        <UserMessage
          key={event.sequence}
          event={event}
          isMatch={event.sequence === match?.sequence}
        />
      ))}
      <TurnWork turn={turn} {...response} />
      {matchingAnswer && !isInAnswer && (
        <ResponseBlock
          {...response}
          text={matchingAnswer.text}
          occurredAt={matchingAnswer.occurredAt}
          isMatch
          isEarlier
        />
      )}
      {interactions.map((event) => (
        <RuntimeQuestionPanel key={event.requestId} event={event} />
      ))}
      {assistantText && assistantOccurredAt && (
        <ResponseBlock
          {...response}
          text={assistantText}
          occurredAt={assistantOccurredAt}
          isMatch={isInAnswer}
        />
      )}
      {turn.artifacts.map(({ sequence, artifact }) => (
        <DeliverableCard key={sequence} reference={artifact} onPreview={onPreview} />
      ))}
      {turn.failureEvents.map((event) => (
        <RunEventRow key={event.sequence} event={event} assistantName={assistantName} />
      ))}
    </article>
  )
})
