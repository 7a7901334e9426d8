/*
 * Draws the list of decisions from which the user picks one to read, with a checkbox on pending
 * rows that decides whether a batch includes them. Rows come from the growing list, while title,
 * status and checkbox also depend on the plan item that itemOf finds for each decision. A row that
 * has left the data may stay on screen for a while, and is then disabled and marked as settled.
 * The checkboxes share the batch's leftOut set with MaintenanceBatchPanel, so both show the same
 * selection.
 */
import { nowRegenerationAction } from '../../../../shared/health/nowRegenerationAction.ts'
import type {
  DecisionBatchPlan,
  MaintenanceDecision,
} from '../../../../shared/records/maintenanceDecisions.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Checkbox } from '../../shell/elements/Checkbox.tsx'
import { useListHold } from '../../shell/elements/useListHold.ts'
import { useSteadyRows } from '../../shell/elements/useSteadyRows.ts'
import type { useGrowingList } from '../useGrowingList.ts'
import { decisionTitle, dispositionLabels } from './decisionLabels.ts'
import styles from './MaintenanceDecisionInbox.module.css'
import type { MaintenanceBatch } from './useMaintenanceBatch.ts'

/**
 * One entry of the batch plan, derived from the plan type so that the two can't drift apart.
 */
export type PlanItem = DecisionBatchPlan['items'][number]

interface Props {
  list: ReturnType<typeof useGrowingList<MaintenanceDecision>>
  itemOf: (decision: MaintenanceDecision) => PlanItem | undefined
  /**
   * False while the plan is still awaited. A missing item then means "not known yet" rather than
   * "needs review".
   */
  isPlanned: boolean
  batch: MaintenanceBatch
  chosenId: string
  onChoose: (decision: MaintenanceDecision) => void
}

export function DecisionList(props: Props) {
  const { list, itemOf, isPlanned, batch, chosenId, onChoose } = props
  const { rows, pages, hasMore, isGrowing, loadMore } = list
  const hold = useListHold(String(pages))
  const idOf = ({ decisionId }: MaintenanceDecision) => decisionId
  // The rows drawn can differ from the current ones while the list is held, so anything that must
  // reflect the present state is checked against the set below.
  const [shown] = useSteadyRows([{ name: '', items: rows }], idOf, hold.isHeld)
  const present = new Set(rows.map(idOf))
  return (
    <div className={styles.list}>
      <ul aria-label="Maintenance decisions" {...hold.area}>
        {shown?.items.map((decision) => {
          const { decisionId, disposition } = decision
          const item = itemOf(decision)
          // Drawn but no longer in the data. Such a row loses its checkbox and can't be chosen,
          // since its decision is not among the rows the inbox looks through.
          const isGone = !present.has(decisionId)
          return (
            <li
              key={decisionId}
              className={styles.row}
              data-chosen={decisionId === chosenId || undefined}
              data-settled={isGone || undefined}
            >
              {disposition === 'pending' && !isGone && (
                <Choice decision={decision} item={item} isPlanned={isPlanned} batch={batch} />
              )}
              <button
                type="button"
                aria-pressed={decisionId === chosenId}
                disabled={isGone}
                onClick={() => onChoose(decision)}
              >
                <strong>{decisionTitle(decision, item?.refreshable && !item.ready)}</strong>
                <small>{isGone ? 'No longer waiting' : statusText(decision, item)}</small>
              </button>
            </li>
          )
        })}
      </ul>
      {hasMore && (
        <Button kind="quiet" small disabled={isGrowing} onClick={loadMore}>
          {isGrowing ? 'Loading…' : 'Load more'}
        </Button>
      )}
    </div>
  )
}

interface ChoiceProps extends Pick<Props, 'isPlanned' | 'batch'> {
  decision: MaintenanceDecision
  item: PlanItem | undefined
}

/**
 * Shows a mark instead of a checkbox when the plan is known, the item isn't ready and there are no
 * operations to apply. In the remaining cases the checkbox is drawn, but disabled until the item
 * is ready, so a row keeps its control while the plan is being read.
 */
function Choice({ decision, item, isPlanned, batch }: ChoiceProps) {
  const { decisionId, proposedOperations } = decision
  const { leftOut, setLeftOut, running } = batch
  const isRechecked = item?.refreshState === 'updating'
  if (isPlanned && !item?.ready && !proposedOperations.length) {
    return (
      <span className={styles.mark} title="Needs review">
        <span className="visuallyHidden">Needs review</span>
      </span>
    )
  }
  // A missing item counts as not ready, which leaves the box unchecked and disabled.
  const isReady = item?.ready === true
  return (
    <Checkbox
      label={<span className="visuallyHidden">Select {decisionTitle(decision)}</span>}
      title={isRechecked ? 'Rechecking this recommendation' : (item?.reason ?? 'Select change')}
      checked={isReady && !leftOut.has(decisionId)}
      disabled={running !== null || !isReady}
      onChange={({ target }) => {
        // Exclusions are stored, not choices, so a newly ready change is selected without further
        // action. The set is copied because changing the old one in place would give React the
        // same reference and no reason to render again.
        const next = new Set(leftOut)
        if (target.checked) next.delete(decisionId)
        else next.add(decisionId)
        setLeftOut(next)
      }}
    />
  )
}

/**
 * The first match wins, so the order matters. A recheck state hides the plan's reason, and so does
 * a finished recheck that left the item not ready: with a lastRefresh and a reason, such an item
 * reads "Latest check couldn’t confirm an updated change".
 */
function statusText(decision: MaintenanceDecision, item: PlanItem | undefined) {
  if (decision.disposition !== 'pending') return dispositionLabels[decision.disposition]
  if (item?.refreshState === 'paused') return 'Recheck paused'
  if (item?.refreshState === 'updating') return 'Updating automatically · no decision needed yet'
  if (!item?.ready && decision.lastRefresh) return 'Latest check couldn’t confirm an updated change'
  if (item?.reason) return item.reason
  if (item?.action === 'dismiss-task') return 'Dismiss task · record kept'
  // Regenerating Now.md counts as a change although it may come without any proposed operation.
  const hasChange = decision.proposedOperations.length > 0 || nowRegenerationAction(decision)
  return hasChange ? 'Review proposed change' : 'Review memory'
}
