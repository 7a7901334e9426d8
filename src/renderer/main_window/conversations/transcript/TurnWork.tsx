/*
 * Renders the work of a turn as a disclosure: its title is the activity label, its body the list
 * of steps. `turn` is taken apart here, while the remaining props travel on as `response` to the
 * rows. Messages that are not in the answer become a `ResponseBlock` marked as earlier, and other
 * events a `RunEventRow`. The number of steps is noted once the turn is no longer active.
 */
import { Disclosure } from '../../shell/elements/Disclosure.tsx'
import { countLabel } from '../../shell/helpers/countLabel.ts'
import type { ConversationTurnView } from './ConversationTurnView.ts'
import { ResponseBlock } from './ResponseBlock.tsx'
import { RunEventRow } from './RunEventRow.tsx'
import styles from './TurnWork.module.css'

interface Props {
  turn: ConversationTurnView
  assistantName: string
  onOpenLibraryItem: (itemId: string) => void
}

/** What the assistant does or did, in one line that opens the steps. */
export function TurnWork({ turn, ...response }: Props) {
  const { detailEvents, partialUpdateCount, active, activityLabel } = turn
  // All streamed updates share one extra row, however many they were: 3 events and 40 updates
  // count as 4 steps.
  const count = detailEvents.length + Number(partialUpdateCount > 0)
  // An active turn keeps its line even without steps, since the label already tells what is going
  // on.
  if (count === 0 && !active) return null
  return (
    <Disclosure
      className={styles.work}
      title={
        <>
          {active && <span className={styles.pulse} aria-hidden />}
          <span role="status">{activityLabel}</span>
        </>
      }
      note={!active && countLabel(count, 'step')}
    >
      {() => (
        <ol className={styles.steps}>
          {partialUpdateCount > 0 && (
            <li>
              <strong>Response drafted</strong>
              <p>
                {partialUpdateCount.toLocaleString()} streamed updates were combined into the
                response.
              </p>
            </li>
          )}
          {detailEvents.map((event) => (
            <li key={event.sequence}>
              {event.type === 'assistant' ? (
                <ResponseBlock
                  {...response}
                  text={event.text}
                  occurredAt={event.occurredAt}
                  isEarlier
                />
              ) : (
                <RunEventRow event={event} assistantName={response.assistantName} />
              )}
            </li>
          ))}
        </ol>
      )}
    </Disclosure>
  )
}
