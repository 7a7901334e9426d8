/*
 * Shows the turns of the open conversation in a scroller, with its loading, empty and failed
 * states. What is drawn comes from the shared `transcript`, which is told in return whether this
 * view is in front. `keepReadingPlace` gets the scroller, its content and the same `transcript`. A
 * message on its way is added as the last turn until its run is among the loaded ones. Previews go
 * to the shared `preview`, and a library item that can't be opened is reported through `message`.
 */
import { CloudAlert, MessagesSquare } from 'lucide-react'
import { useCallback, useEffect, useRef } from 'react'
import { isImportRunId } from '../../../../shared/conversations/importRunId.ts'
import type { EventPosition } from '../../../../shared/records/conversations.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { EmptyState } from '../../shell/elements/EmptyState.tsx'
import { LoadingPanel } from '../../shell/elements/LoadingPanel.tsx'
import { useAssistantName } from '../../shell/state/useAssistantName.ts'
import { useConversations } from '../ConversationController.ts'
import { useOutgoing } from '../composer/useOutgoing.ts'
import { importAssistantLabel } from '../import/importTexts.ts'
import styles from './ConversationTranscript.module.css'
import { ConversationTurn } from './ConversationTurn.tsx'
import { keepReadingPlace } from './keepReadingPlace.ts'
import { sendingTurn } from './sendingTurn.ts'
import type { TranscriptPage } from './transcriptPages.ts'

interface Props {
  /** It is in front. */
  active: boolean
}

/** What was said in the open conversation. Only this scrolls. */
export function ConversationTranscript({ active }: Props) {
  const { transcript, preview, message } = useConversations()
  const { conversationId, stage, failure, page, target, ...drawn } = transcript.use()
  const { turns: begun, paging, isUnfolding } = drawn
  const [outgoing] = useOutgoing()
  // With runs a and b loaded and c on its way, three turns are drawn. Once c is loaded too,
  // `begun` alone is used, or the message would stand there twice. A queued message adds no turn
  // here.
  const isSending =
    outgoing &&
    !outgoing.isQueued &&
    // Its run may be seen before its start is answered.
    !begun.some(({ runId }) => runId === outgoing.runId)
  const turns = isSending ? [...begun, sendingTurn(outgoing)] : begun
  const assistantName = useAssistantName()
  // The origin alone doesn't decide whose name a turn bears. The run id is asked as well, so that
  // a run without an import id keeps the assistant's own name even in an imported conversation.
  const importedFrom = page?.importOrigin?.sourceId
  const scroller = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)

  useEffect(() => transcript.setInSight(active), [transcript, active])
  // The assertions hold because both elements are rendered in every stage, and React fills the
  // refs before it runs effects.
  useEffect(() => keepReadingPlace(scroller.current!, content.current!, transcript), [transcript])

  // Kept stable because `ConversationTurn` is memoised: a new function on each render would make
  // every turn draw again.
  const openLibraryItem = useCallback(
    async (itemId: string) => {
      try {
        preview.open(await BridgeClient.previewLibraryItem(itemId))
      } catch (error) {
        message.fail(describeBridgeError(error))
      }
    },
    [preview, message],
  )

  return (
    <div className={styles.transcript}>
      <div ref={scroller} className={styles.scroller}>
        <div
          ref={content}
          className={styles.column}
          role="log"
          // What is only loaded is not news.
          aria-busy={stage === 'opening' || paging !== null || isUnfolding}
        >
          {turns.map((turn) => (
            <ConversationTurn
              key={turn.runId}
              turn={turn}
              match={turn.runId === target?.runId ? findEvent(page, target) : undefined}
              assistantName={
                importedFrom && isImportRunId(turn.runId)
                  ? importAssistantLabel(importedFrom)
                  : assistantName
              }
              onPreview={preview.open}
              onOpenLibraryItem={openLibraryItem}
            />
          ))}
        </div>
        {stage === 'opening' && <LoadingPanel>Opening the conversation…</LoadingPanel>}
        {stage === 'failed' && (
          <EmptyState
            icon={<CloudAlert size={24} strokeWidth={1.5} />}
            title="This conversation could not be opened"
            text={failure ?? undefined}
            actionLabel="Try again"
            onAction={() => transcript.open(conversationId!, target)}
          />
        )}
        {stage === 'open' && turns.length === 0 && (
          <EmptyState
            icon={<MessagesSquare size={24} strokeWidth={1.5} />}
            title="Start a conversation"
          />
        )}
      </div>
      {paging && (
        <p role="status" className={styles.paging} data-direction={paging}>
          Loading {paging === 'older' ? 'earlier' : 'newer'} messages…
        </p>
      )}
      {stage === 'open' && failure && (
        <p role="alert" className={styles.paging} data-direction="newer">
          {failure}
        </p>
      )}
    </div>
  )
}

/**
 * Looks only through the loaded page. Without a page, or when the run or the event isn't in it,
 * the answer is undefined and the turn is drawn without a match. The run is found first because
 * the sequence is compared only among its own events.
 */
function findEvent(page: TranscriptPage | null, { runId, sequence }: EventPosition) {
  const run = page?.runs.find((known) => known.runId === runId)
  return run?.events.find((event) => event.sequence === sequence)
}
