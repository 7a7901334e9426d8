/*
 * Renders the background of one recommendation inside a disclosure: the outcome of the last
 * recheck, the plan's reason, the proposed operations, the rule behind it and, where something can
 * be reverted, an undo button. It keeps no state of its own. All it shows comes from the decision
 * record and the matching plan item, and a press on the button only calls onUndo, so the parent
 * does the work and passes isBusy to block a second press.
 */
import { Undo2 } from 'lucide-react'
import { describeRecheckOutcome } from '../../../../shared/health/describeRecheckOutcome.ts'
import { nowRegenerationAction } from '../../../../shared/health/nowRegenerationAction.ts'
import type { MaintenanceDecision } from '../../../../shared/records/maintenanceDecisions.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Disclosure } from '../../shell/elements/Disclosure.tsx'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import type { PlanItem } from './DecisionList.tsx'
import { describeDecisionOperation } from './decisionLabels.ts'
import styles from './MaintenanceDecisionDetail.module.css'

interface Props {
  decision: MaintenanceDecision
  /**
   * Undefined when the plan has no entry for this decision; the reason line is then left out.
   */
  item: PlanItem | undefined
  /** The proposal no longer fits the notes. */
  isOutdated: boolean
  isBusy: boolean
  onUndo: () => void
}

/** Where a recommendation comes from, and the way back from what was applied. */
export function DecisionFacts({ decision, item, isOutdated, isBusy, onUndo }: Props) {
  const formatTime = useTimeFormat()
  // The recommendation text has two possible places here: as the reason for outdated operations,
  // and as a review note when nowRegenerationAction returns something. The first is skipped while
  // the operations still fit, because MaintenanceDecisionDetail then prints the same text below
  // the proposal.
  const { proposedOperations, recommendation, lastRefresh, createdAt } = decision
  const { ruleId, ruleVersion, evidenceRevisions, disposition, undoTokens } = decision
  // Acceptance alone is not enough: without a token, a task dismissal or a task update there is
  // nothing to revert. The result need not be a boolean, so use it only as a condition.
  const canUndo =
    disposition === 'accepted' &&
    (undoTokens.length > 0 || decision.resolutionTaskDismissal || decision.resolutionTaskUpdate)
  return (
    <Disclosure title="Details">
      <div className={styles.facts}>
        {lastRefresh && <p>{describeRecheckOutcome(lastRefresh)}</p>}
        {item?.reason && <p>{item.reason}</p>}
        {proposedOperations.length > 0 && isOutdated && (
          <p>Why it was suggested: {recommendation}</p>
        )}
        {proposedOperations.map((operation, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a proposal never changes.
          <p key={index}>{describeDecisionOperation(operation, decision)}</p>
        ))}
        <p>Raised {formatTime(createdAt, 'dateTime')}</p>
        <p>
          Rule: {ruleId} · Version {ruleVersion} · {evidenceRevisions.length} evidence revisions
        </p>
        {nowRegenerationAction(decision) && <p>Review note: {recommendation}</p>}
        {canUndo && (
          <Button
            kind="quiet"
            icon={<Undo2 size={16} aria-hidden />}
            disabled={isBusy}
            onClick={onUndo}
          >
            Undo change
          </Button>
        )}
      </div>
    </Disclosure>
  )
}
