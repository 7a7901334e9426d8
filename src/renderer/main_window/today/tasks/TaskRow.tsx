/*
 * Draws one task as a row: its mark and its dismiss button act through the given `changes`, while
 * editing is left to the caller. The row itself keeps only whether its source is open. Its details
 * show either the facts of the task or the failure of a change, then any review notes. The source
 * is mounted only once the user opens it, so its quote is not asked for before that.
 */
import { Pencil, Quote, X } from 'lucide-react'
import { useState } from 'react'
import type { ObligationView } from '../../../../shared/records/tasks.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { ActionRow, RowMark } from '../../shell/elements/ActionRow.tsx'
import { Disclosure } from '../../shell/elements/Disclosure.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { formatTime } from '../../shell/helpers/formatTime.ts'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import styles from './TaskRow.module.css'
import { taskDueSignal } from './taskLists.ts'
import type { TaskChanges } from './useTaskChanges.ts'

interface Props {
  task: ObligationView
  /** The day by which it is past due. */
  signalDate: string
  changes: TaskChanges
  onEdit: (task: ObligationView) => void
}

export function TaskRow({ task, signalDate, changes, onEdit }: Props) {
  const { text, state, reviewNotes = [] } = task
  // What is being sent and what failed is asked of `changes` by task, so the row holds no copy
  // that could disagree. While a change is under way the mark, edit and dismiss buttons are
  // disabled, but the source can still be opened.
  const isBusy = changes.isSending(task)
  // A failed dismissal gets a retry button beside its message. For other failures the mark is the
  // way to try again.
  const failure = changes.failureOf(task)
  const [isSourceOpen, setSourceOpen] = useState(false)
  // A done and a dismissed task both count as settled, but only a done one has its mark set. The
  // mark of either is labelled "Reopen", and the dismiss button is there for open tasks alone.
  return (
    <ActionRow
      isSettled={state !== 'open'}
      mark={
        <RowMark
          // Also takes back a slip: once the user has left the list, no other has what was dismissed.
          label={`${state === 'open' ? 'Complete' : 'Reopen'} ${text}`}
          isMarked={state === 'done'}
          disabled={isBusy}
          onPress={() => changes.change(task, signalDate)}
        />
      }
      title={text}
      details={
        <>
          {failure ? (
            // In the place of the facts, so that no row moves under the pointer.
            <p role="alert" className={styles.failure} title={failure.message}>
              <span>
                Could not {failure.action}
                <span className="visuallyHidden"> “{text}”</span>. {failure.message}
              </span>
              {failure.action === 'dismiss' && (
                <button type="button" onClick={() => changes.dismiss(task)}>
                  Retry
                </button>
              )}
            </p>
          ) : (
            <TaskFacts task={task} signalDate={signalDate} />
          )}
          {reviewNotes.length > 0 && (
            <Disclosure title={`Review notes (${reviewNotes.length})`}>
              {reviewNotes.map((note) => (
                <p key={note} dir="auto">
                  {note}
                </p>
              ))}
            </Disclosure>
          )}
          {isSourceOpen && <TaskSource task={task} />}
        </>
      }
      actions={
        <>
          <IconButton
            label="Source"
            aria-label={`Source of ${text}`}
            aria-expanded={isSourceOpen}
            icon={<Quote size={15} />}
            small
            onClick={() => setSourceOpen(!isSourceOpen)}
          />
          <IconButton
            label="Edit"
            aria-label={`Edit ${text}`}
            icon={<Pencil size={15} />}
            small
            disabled={isBusy}
            onClick={() => onEdit(task)}
          />
          {state === 'open' && (
            <IconButton
              label="Dismiss"
              aria-label={`Dismiss ${text}`}
              icon={<X size={16} />}
              small
              disabled={isBusy}
              onClick={() => changes.dismiss(task)}
            />
          )}
        </>
      }
    />
  )
}

/** Who, where, when and how old, in one line. */
function TaskFacts({ task, signalDate }: Pick<Props, 'task' | 'signalDate'>) {
  const { counterparty, project, due, scheduledFor, ageDays } = task
  // With a signal date of 2026-03-11, an open task due on 2026-03-10 gives "danger" and reads
  // "Past due"; one due on 2026-03-11 gives "attention" and reads "Due". A task that is no longer
  // open is neutral, so it never reads as past due.
  const signal = taskDueSignal(task, signalDate)
  const isPast = signal === 'danger'
  // The due date goes before the planned one, in the same order in which the signal picks its
  // date, so words and colour speak of the same day. A planned date stands without "Due"; with
  // neither date the span is left out.
  const date = due
    ? `${isPast ? 'Past due' : 'Due'} ${formatTime(due.date, 'day')}`
    : scheduledFor && `${isPast ? 'Past due · ' : ''}${formatTime(scheduledFor, 'day')}`
  return (
    <p className={styles.facts}>
      {task.state === 'dismissed' && <span>Dismissed</span>}
      {counterparty && <span dir="auto">{counterparty.displayName}</span>}
      {project && <span dir="auto">{project.label}</span>}
      {date && <span data-signal={signal}>{date}</span>}
      <span title="Days since it was agreed">{ageDays}d</span>
    </p>
  )
}

/** The words that the task comes from. */
function TaskSource({ task: { obligationId, sources } }: Pick<Props, 'task'>) {
  // Only the first source is quoted. The task must have at least one, for an empty list would
  // throw here.
  const { sourceId } = sources[0]!
  const format = useTimeFormat()
  // The key carries the id of the task, so that two rows with open sources do not ask under the
  // same name.
  const {
    value: source,
    failure,
    refresh,
  } = useRefreshed(`source of task ${obligationId}`, () =>
    BridgeClient.obligationEvidence(obligationId, sourceId),
  )
  // A quote that was read stays even if a later reading fails: the failure and its retry button
  // show only while there is no quote.
  return (
    <div className={styles.source}>
      {source ? (
        <>
          <blockquote dir="auto">{source.quote}</blockquote>
          <p dir="auto">
            {source.label} · {format(source.occurredAt, 'day')}
          </p>
        </>
      ) : (
        <p>Loading source…</p>
      )}
      {failure && !source && (
        <p role="alert" className={styles.failure}>
          <span>{failure}</span>
          <button type="button" onClick={refresh}>
            Retry
          </button>
        </p>
      )}
    </div>
  )
}
