/*
 * Shows one recommendation in full and takes the user's answer. The decision and its plan item are
 * first reduced to a few flags (paused, updating, stale) which StatusLine and Answers share, so
 * that messages and buttons agree. Answers, rechecks and undo all go through useDecisionActions,
 * which also supplies the busy, failure and changed states. Notes can be previewed one at a time,
 * from the answer buttons or from the supporting notes. The preview, the reminder and the press
 * guard live as long as the component is mounted, so the parent has to give it a new key for each
 * decision, as the inbox does.
 */
import { BookOpen, Check } from 'lucide-react'
import { type MouseEvent, useEffect, useRef, useState } from 'react'
import { nowRegenerationAction } from '../../../../shared/health/nowRegenerationAction.ts'
import type { MaintenanceDecision } from '../../../../shared/records/maintenanceDecisions.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { DateField } from '../../shell/elements/DateField.tsx'
import { Disclosure } from '../../shell/elements/Disclosure.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { DecisionFacts } from './DecisionFacts.tsx'
import type { PlanItem } from './DecisionList.tsx'
import { DecisionOperationList } from './DecisionOperationList.tsx'
import {
  decisionTitle,
  dispositionLabels,
  isAboutJournal,
  isAddition,
  primaryDocumentId,
} from './decisionLabels.ts'
import styles from './MaintenanceDecisionDetail.module.css'
import { NotePreview } from './NotePreview.tsx'
import { useDecisionActions } from './useDecisionActions.ts'

interface Props {
  decision: MaintenanceDecision
  /** What the plan says of it. */
  item: PlanItem | undefined
  /** The plan is being read for the first time. */
  isChecking: boolean
  onOpenTask: (taskId: string) => void
  onOpenQueue: () => void
  /**
   * Handed to useDecisionActions; the inbox uses it to read the list and the plan again.
   */
  onChanged: () => void
}

/** One recommendation: what it would change, why, and the user's answer. */
export function MaintenanceDecisionDetail(props: Props) {
  const { decision, item, isChecking } = props
  const { disposition, proposedOperations, recommendation, deferUntil } = decision
  const actions = useDecisionActions(decision, item, props.onChanged)
  const [previewId, setPreviewId] = useState<string | null>(null)
  // Works as a toggle: asking for the note already shown closes it, and another id replaces it.
  const preview = (id: string) => setPreviewId(previewId === id ? null : id)
  const ignoreHastyPress = useFirstLook()

  const isPending = disposition === 'pending'
  const isPaused = item?.refreshState === 'paused'
  const isUpdating = item?.refreshState === 'updating'
  // Stale means that the plan has explicitly said "not ready" and a recheck is possible. The
  // comparison with false matters: without an item nothing is known, so the proposal isn't called
  // stale. Handled decisions never are.
  const isStale = isPending && !isChecking && item?.ready === false && item.refreshable === true
  // Moves the proposal into a "Previous proposed change" disclosure, so that it isn't read as the
  // change on offer.
  const isOutdated = isStale || isUpdating
  const hasChanges = proposedOperations.length > 0
  // Either source will do. The decision's own record still identifies a dismissal when there is no
  // plan item, as in the view of handled decisions.
  const isDismissal =
    item?.action === 'dismiss-task' || decision.resolutionTaskDismissal !== undefined
  const state = { isPaused, isUpdating, isStale }
  // Built once and placed in one of two spots below, depending on whether the proposal is
  // outdated.
  const operations = <DecisionOperationList decision={decision} isDismissal={isDismissal} />
  return (
    <article className={styles.decision} onClickCapture={ignoreHastyPress}>
      <h3>{decisionTitle(decision, isOutdated)}</h3>
      {actions.failure && <Notice tone="danger">{actions.failure}</Notice>}
      <StatusLine decision={decision} hasChanged={actions.hasChanged} {...state} />
      {hasChanges &&
        (isOutdated ? (
          <Disclosure title="Previous proposed change">
            <p className={styles.quiet}>This earlier suggestion has not been applied.</p>
            {operations}
          </Disclosure>
        ) : (
          <section aria-label="Proposed changes" className={styles.proposal}>
            <h4>{isAddition(decision) ? 'Proposed addition' : 'Proposed change'}</h4>
            {operations}
            <h4>Why this helps</h4>
            <p>{recommendation}</p>
          </section>
        ))}
      {!hasChanges && (
        <p className={styles.text}>
          {nowRegenerationAction(decision)
            ? 'Now.md no longer matches your priorities. Update it to rebuild the page from your current priorities and other saved records.'
            : recommendation}
        </p>
      )}
      {isPending ? (
        <Answers {...props} {...state} actions={actions} onPreview={preview} />
      ) : (
        <p role="status" className={styles.quiet}>
          {dispositionLabels[disposition]}
          {deferUntil && ` · ${deferUntil}`}
        </p>
      )}
      <SupportingNotes decision={decision} previewId={previewId} onPreview={preview} />
      {previewId && <NotePreview key={previewId} documentId={previewId} />}
      <DecisionFacts
        decision={decision}
        item={item}
        isOutdated={isOutdated}
        isBusy={actions.isBusy}
        onUndo={actions.undo}
      />
    </article>
  )
}

/**
 * After one recommendation is settled, the next one's buttons stand in the same place. A press in the
 * first moment was meant for the last one.
 */
function useFirstLook() {
  // Infinity blocks every press until the first frame has set a real time, because subtracting it
  // gives minus infinity, which is never above 500.
  const shownAt = useRef(Number.POSITIVE_INFINITY)
  useEffect(() => {
    // Counting starts at the first animation frame after mounting rather than at the render
    // itself. The clean-up cancels the frame if the component goes away before it.
    const frame = requestAnimationFrame(() => {
      shownAt.current = performance.now()
    })
    return () => cancelAnimationFrame(frame)
  }, [])
  // Compares when the press was made with when the content appeared. Both values are in
  // milliseconds on the same clock: shown at 1000, a press at 1400 is dropped (400) and one at
  // 1600 goes through (600).
  return (event: MouseEvent) => {
    // A slow computer hears of a press late, but knows when it was made.
    if (event.timeStamp - shownAt.current > 500) return
    // The handler runs in the capture phase on the article, so stopping here keeps the event from
    // reaching the button inside. Preventing the default also stops native effects such as
    // submitting the reminder form.
    event.preventDefault()
    event.stopPropagation()
  }
}

/**
 * How far the proposal can be relied on. Paused and updating come from the same refreshState, so
 * they are never both true.
 */
interface Freshness {
  isPaused: boolean
  isUpdating: boolean
  isStale: boolean
}

interface StatusProps extends Freshness {
  decision: MaintenanceDecision
  /** An answer came too late. */
  hasChanged: boolean
}

/**
 * Can show two notices at once: one for an answer that came too late and one for the state of the
 * proposal. During an update the first is dropped, since the latest version is about to change
 * anyway.
 */
function StatusLine({ decision, hasChanged, isUpdating, isStale }: StatusProps) {
  const text = () => {
    if (isUpdating) {
      return 'Updating recommendation… Nothing will be changed until you apply a new proposal.'
    }
    // From here on the update has ended or never ran, so only a stale proposal needs explaining.
    // The outcome of the last check selects the wording, and a missing or different outcome gets
    // the general one.
    if (!isStale) return null
    switch (decision.lastRefresh?.outcome) {
      case 'source-changed':
        return 'Your notes changed during the latest check. Nothing was changed.'
      case 'insufficient-evidence':
        return 'We couldn’t confirm the earlier suggested update from your latest notes. Nothing was changed.'
      default:
        return 'Your notes have changed since this suggestion. Review the latest note or recheck before applying a change.'
    }
  }
  const lines = [
    hasChanged &&
      !isUpdating &&
      'This recommendation changed before your action finished. Review its latest version before trying again.',
    text(),
  ].filter(Boolean)
  // The text can serve as the key because the two possible lines never read the same.
  return lines.map((line) => <Notice key={String(line)}>{line}</Notice>)
}

interface AnswerProps extends Props, Freshness {
  actions: ReturnType<typeof useDecisionActions>
  onPreview: (documentId: string) => void
}

/**
 * Builds the answer buttons from the flags and the plan item. Leaving unchanged, a reminder and
 * "handled elsewhere" are offered for every pending decision; the others depend on what the plan
 * currently allows.
 */
function Answers(props: AnswerProps) {
  const { decision, item, isChecking, isPaused, isUpdating, isStale, actions } = props
  const { onPreview, onOpenTask, onOpenQueue } = props
  // Null means the form is closed, an empty string that it is open without a date, and anything
  // else is the chosen date. Closing the form discards the date.
  const [reminder, setReminder] = useState<string | null>(null)
  const { isBusy, answer } = actions
  const hasChanges = decision.proposedOperations.length > 0
  const special = nowRegenerationAction(decision)
  const documentId = primaryDocumentId(decision)
  // A recheck has already run and the proposal is still stale. Opening the note then gets the more
  // prominent button and another recheck the quiet one; otherwise it is the other way round.
  const isUnconfirmed = isStale && !isUpdating && decision.lastRefresh !== undefined
  const canRecheck = !special && item?.refreshable && !item.ready
  // Decides whether the button is shown, not whether it works. While the plan is first read, a
  // decision with changes already shows it, but disabled until the item is ready. The Now.md
  // update needs no ready item.
  const canApply =
    !isUpdating && (special || item?.ready || (hasChanges && isChecking && !isPaused))
  const applyLabel = () => {
    // isBusy covers every action on this decision, so the label changes even when the user pressed
    // a different button.
    if (isBusy) return special ? 'Updating…' : 'Working…'
    if (special) return 'Update Now.md'
    if (item?.action === 'update-task') return 'Update task'
    return item?.action === 'dismiss-task' ? 'Dismiss task' : 'Apply change'
  }
  // The plan's reason is held back while checking, updating or stale, where it could be outdated
  // or would compete with the notice from StatusLine.
  const isReasonShown = !isChecking && (!isUpdating || isPaused) && !isStale && hasChanges
  return (
    <div className={styles.answers}>
      {isReasonShown && item?.reason && (
        <p role="status" className={styles.quiet}>
          {item.reason}
        </p>
      )}
      <div className={styles.actions}>
        {canApply && (
          <Button
            small
            icon={<Check size={16} aria-hidden />}
            disabled={isBusy || (!special && !item?.ready)}
            onClick={() => answer('accepted')}
          >
            {applyLabel()}
          </Button>
        )}
        {item?.reviewTarget === 'tasks' && item.reviewDocumentId && (
          <Button small disabled={isBusy} onClick={() => onOpenTask(item.reviewDocumentId!)}>
            Open task
          </Button>
        )}
        {!isUpdating && documentId && item?.reviewTarget !== 'tasks' && (
          <Button
            small
            kind={isUnconfirmed ? 'plain' : 'quiet'}
            icon={<BookOpen size={16} aria-hidden />}
            disabled={isBusy}
            onClick={() => onPreview(documentId)}
          >
            {isAboutJournal(decision) ? 'Open journal note' : 'Open note'}
          </Button>
        )}
        {isUpdating && (
          <Button small onClick={onOpenQueue}>
            View recheck in Work
          </Button>
        )}
        {!isUpdating && canRecheck && (
          <Button
            small
            kind={isUnconfirmed ? 'quiet' : 'plain'}
            disabled={isBusy || isChecking}
            onClick={actions.recheck}
          >
            {isBusy ? 'Queuing…' : 'Recheck latest notes'}
          </Button>
        )}
        <Button small kind="quiet" disabled={isBusy} onClick={() => answer('leave-as-is')}>
          Leave unchanged
        </Button>
        <Button
          small
          kind="quiet"
          disabled={isBusy}
          aria-expanded={reminder !== null}
          onClick={() => setReminder(reminder === null ? '' : null)}
        >
          Remind me later
        </Button>
        <Button small kind="quiet" disabled={isBusy} onClick={() => answer('resolved-elsewhere')}>
          Already handled elsewhere
        </Button>
      </div>
      {reminder !== null && (
        <form
          className={styles.reminder}
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load a page.
            event.preventDefault()
            // The submit button is disabled while the date is empty.
            answer('deferred', reminder)
          }}
        >
          <DateField
            label="Remind me on"
            value={reminder}
            disabled={isBusy}
            onChange={setReminder}
          />
          <Button type="submit" disabled={isBusy || !reminder}>
            Save reminder
          </Button>
        </form>
      )}
    </div>
  )
}

interface NotesProps {
  decision: MaintenanceDecision
  previewId: string | null
  onPreview: (documentId: string) => void
}

/**
 * Lists every note involved once, whether it serves as evidence or is the target of an operation.
 * With evidence A and B and operations on B and C, the set holds A, B, C in that order and the
 * title counts 3.
 */
function SupportingNotes({ decision, previewId, onPreview }: NotesProps) {
  const { evidenceSubjects, proposedOperations } = decision
  const ids = new Set([...evidenceSubjects, ...proposedOperations].map((one) => one.documentId))
  if (!ids.size) return null
  // Only evidence carries a path. A note known solely from an operation has none and is labelled
  // "Affected memory".
  const pathOf = (id: string) => evidenceSubjects.find(({ documentId }) => documentId === id)?.path
  return (
    <Disclosure title={`Supporting notes (${ids.size})`}>
      <ul className={styles.notes}>
        {[...ids].map((id) => (
          <li key={id}>
            <Button
              kind="quiet"
              small
              aria-expanded={previewId === id}
              onClick={() => onPreview(id)}
            >
              {pathOf(id) ?? 'Affected memory'}
            </Button>
          </li>
        ))}
      </ul>
    </Disclosure>
  )
}
