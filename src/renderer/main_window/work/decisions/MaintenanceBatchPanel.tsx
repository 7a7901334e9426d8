/*
 * Offers the ready changes of the plan for applying in one go, then reports the result and a way
 * to undo it. The plan supplies the candidates and the batch's leftOut set removes the deselected
 * ones; what remains goes to batch.apply together with the plan's workspace id. While a batch
 * runs, the controls are disabled and a progress line is shown whenever progress is known.
 * Afterwards BatchResult reads the stored outcome until the user confirms it, or for longer if
 * items need review or can be undone.
 */
import { Check, Undo2 } from 'lucide-react'
import { useEffect, useRef } from 'react'
import type { DecisionBatchPlan } from '../../../../shared/records/maintenanceDecisions.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Checkbox } from '../../shell/elements/Checkbox.tsx'
import { Disclosure } from '../../shell/elements/Disclosure.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { ProgressLine } from '../../shell/elements/ProgressLine.tsx'
import { countLabel } from '../../shell/helpers/countLabel.ts'
import styles from './MaintenanceBatchPanel.module.css'
import type { MaintenanceBatch } from './useMaintenanceBatch.ts'

interface Props {
  batch: MaintenanceBatch
  /** Undefined until it was read for the first time. */
  plan: DecisionBatchPlan | undefined
  /**
   * Only its presence matters here: the panel shows a fixed sentence instead of this text.
   */
  failure: string | null
  onRefresh: () => void
}

/** Applies all recommendations, or the chosen ones, and says what became of them. */
export function MaintenanceBatchPanel({ batch, plan, failure, onRefresh }: Props) {
  const { running, progress, leftOut } = batch
  const isBusy = running !== null
  const items = plan?.items ?? []
  // Items with a recheck state are excluded even if marked ready, as their proposal may still be
  // replaced. A non-empty result also implies that the plan exists, which the apply button relies
  // on when it reads the workspace id.
  const ready = items.filter(({ ready, refreshState }) => ready && !refreshState)
  // Filtering starts from the ready items, so ids in leftOut that are no longer ready have no
  // effect on the count or on what is applied.
  const chosen = ready.filter(({ decisionId }) => !leftOut.has(decisionId))
  const isAll = chosen.length === ready.length
  // Replaces the whole set: selecting all empties it, and deselecting all fills it with every
  // ready id.
  const chooseAll = (isChosen: boolean) =>
    batch.setLeftOut(new Set(isChosen ? [] : ready.map(({ decisionId }) => decisionId)))
  // A failed batch takes precedence over a failed plan read, so only one notice appears at a time.
  const problem = batch.failure ?? (failure && 'Unable to check recommendations. Try again.')
  return (
    <div>
      {(items.length > 0 || (!plan && !failure)) && (
        <div className={styles.toolbar}>
          {ready.length > 0 && (
            <SelectAll
              count={ready.length}
              chosen={chosen.length}
              disabled={isBusy}
              onChange={chooseAll}
            />
          )}
          <p role="status">{plan ? planText(plan) : 'Checking changes…'}</p>
          {ready.length > 0 && (
            <Button
              kind="primary"
              icon={<Check size={16} aria-hidden />}
              busy={isBusy}
              disabled={isBusy || !chosen.length}
              onClick={() => batch.apply(plan!.workspaceId, chosen)}
            >
              {running === 'apply'
                ? 'Applying…'
                : running === 'undo'
                  ? 'Undoing…'
                  : `${isAll ? 'Apply all changes' : 'Apply selected'} (${chosen.length})`}
            </Button>
          )}
        </div>
      )}
      {progress && (
        <div className={styles.progress}>
          <ProgressLine label="Changes processed" value={progress.completed / progress.total} />
          <p role="status">
            {running === 'undo' ? 'Undoing' : 'Applying'} {progress.completed.toLocaleString()} of{' '}
            {progress.total.toLocaleString()}
          </p>
        </div>
      )}
      {problem && (
        <Notice
          tone="danger"
          action={
            <Button small disabled={isBusy} onClick={onRefresh}>
              Refresh
            </Button>
          }
        >
          {problem}
        </Notice>
      )}
      {!isBusy && <BatchResult batch={batch} plan={plan} />}
    </div>
  )
}

interface SelectAllProps {
  count: number
  chosen: number
  disabled: boolean
  onChange: (isChosen: boolean) => void
}

/**
 * A box with three states. With 2 of 5 chosen it is mixed and unchecked, so the next click reports
 * true and selects all 5; with 5 of 5 it is checked and a click deselects them.
 */
function SelectAll({ count, chosen, disabled, onChange }: SelectAllProps) {
  const box = useRef<HTMLInputElement>(null)
  const isMixed = chosen > 0 && chosen < count
  // The mixed state exists only as a property of the DOM element, not as an HTML attribute, so it
  // has to be set after rendering. This needs Checkbox to hand the ref on to its input.
  useEffect(() => {
    box.current!.indeterminate = isMixed
  }, [isMixed])
  return (
    <Checkbox
      ref={box}
      label={`Select all changes (${count})`}
      checked={chosen === count}
      disabled={disabled}
      onChange={({ target }) => onChange(target.checked)}
    />
  )
}

/**
 * Sums up the plan in up to four sentences. An item with a recheck state is counted under that
 * state and not as ready or open, so no item is counted twice: 2 ready, 1 open and 1 updating
 * items give three sentences.
 */
function planText({ items }: DecisionBatchPlan) {
  const count = (isCounted: (item: DecisionBatchPlan['items'][number]) => boolean) =>
    items.filter(isCounted).length
  const ready = count((item) => item.ready && !item.refreshState)
  const open = count((item) => !item.ready && !item.refreshState)
  const updating = count((item) => item.refreshState === 'updating')
  const paused = count((item) => item.refreshState === 'paused')
  const sentences = [
    ready > 0 && `${countLabel(ready, 'change')} ready to apply`,
    open > 0 && `${countLabel(open, 'recommendation needs', 'recommendations need')} your decision`,
    updating > 0 && `Rechecking ${countLabel(updating, 'recommendation')}`,
    paused > 0 && `${countLabel(paused, 'recheck')} paused`,
  ].filter(Boolean)
  // An empty plan yields no text rather than a lone full stop.
  if (!sentences.length) return null
  // The reassurance is added only if nothing but running rechecks is left; one paused item is
  // enough to drop it.
  const isOnlyUpdating = updating > 0 && !ready && !open && !paused
  return `${sentences.join('. ')}.${isOnlyUpdating ? ' No decisions needed right now.' : ''}`
}

/** Stays until the next batch, as the way to take this one back. */
function BatchResult({ batch, plan }: Pick<Props, 'batch' | 'plan'>) {
  const { outcome, isConfirmed, confirm, undo } = batch
  // Nothing to report until a batch has left an outcome.
  if (!outcome) return null
  const { kind, items } = outcome
  // Items that need review were not carried out, so they are subtracted from the total: 5 items
  // with 2 to review are reported as 3 changes.
  const review = items.filter((item) => item.outcome === 'needs-review')
  const done = items.length - review.length
  // What had to stay as somebody has edited it since.
  const notes = items.filter(({ outcome, reason }) => outcome !== 'needs-review' && reason)
  // Only an applied batch offers undo, and one undoable item is enough. The outcome of an undo
  // can't be undone from here.
  const canUndo = kind === 'apply' && items.some(({ undoAvailable }) => undoAvailable)
  // Confirming hides the message only if nothing needs review. If undo is still possible, its
  // button remains alone with a longer label, as the sentence that explained it is gone.
  const isShown = !isConfirmed || review.length > 0
  if (!isShown && !canUndo) return null
  const ended = kind === 'apply' ? 'applied' : 'undone'
  // The current plan may know a newer reason than the one recorded when the batch ran, so it is
  // asked first.
  const reasonOf = ({ decisionId, reason }: (typeof items)[number]) =>
    plan?.items.find((item) => item.decisionId === decisionId)?.reason ?? reason
  return (
    <div className={styles.result}>
      <div className={styles.line}>
        {isShown && (
          <p role="status">
            Last action: {done ? countLabel(done, 'change') : 'no changes'} {ended}.
            {review.length > 0 &&
              ` ${countLabel(review.length, 'item still needs', 'items still need')} review.`}
          </p>
        )}
        {canUndo && (
          <Button kind="quiet" small icon={<Undo2 size={14} aria-hidden />} onClick={undo}>
            {isShown ? 'Undo applied changes' : 'Undo last applied changes'}
          </Button>
        )}
        {isShown && !review.length && (
          <Button kind="quiet" small onClick={confirm}>
            Dismiss confirmation
          </Button>
        )}
      </div>
      {isShown && notes.length > 0 && (
        <ul>
          {notes.map(({ decisionId, title, reason }) => (
            <li key={decisionId}>
              <strong>{title}</strong> {reason}
            </li>
          ))}
        </ul>
      )}
      {review.length > 0 && (
        <Disclosure title={`Review ${countLabel(review.length, 'item')}`}>
          <ul>
            {review.map((item) => (
              <li key={item.decisionId}>
                <strong>{item.title}</strong> {reasonOf(item)}
              </li>
            ))}
          </ul>
        </Disclosure>
      )}
    </div>
  )
}
