/*
 * Brings together the list of decisions, the batch panel and the detail view, and switches between
 * pending and handled decisions. The list and the plan are read separately and joined by decision
 * id through itemOf. The choice of a row is kept here, so that reading can continue while rows
 * come and go. After each answer, undo or saved task, changed reads both sources again and
 * announces it to the rest of the app. While a batch runs, the detail view and the switch are
 * disabled so that no second action gets in its way.
 */
import { ListChecks } from 'lucide-react'
import { useState } from 'react'
import type {
  DecisionBatchPlan,
  MaintenanceDecision,
} from '../../../../shared/records/maintenanceDecisions.ts'
import type { RoutineOccurrence } from '../../../../shared/records/routineOccurrence.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { EmptyState } from '../../shell/elements/EmptyState.tsx'
import { loadLate } from '../../shell/elements/loadLate.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import { announceWorkAttention, useWorkAttentionChanges } from '../../shell/state/workAttention.ts'
import { useGrowingList } from '../useGrowingList.ts'
import { DecisionList } from './DecisionList.tsx'
import { MaintenanceBatchPanel } from './MaintenanceBatchPanel.tsx'
import { MaintenanceDecisionDetail } from './MaintenanceDecisionDetail.tsx'
import styles from './MaintenanceDecisionInbox.module.css'
import type { MaintenanceBatch } from './useMaintenanceBatch.ts'

/**
 * Imported only when needed, as the editor is opened for a few decisions at most.
 */
const TaskEditorDialog = loadLate(
  async () => (await import('../../today/tasks/TaskEditorDialog.tsx')).TaskEditorDialog,
)

const handledDispositions = [
  'accepted',
  'leave-as-is',
  'deferred',
  'resolved-elsewhere',
  'undone',
] as const

interface Props {
  /** The runs that wait or work, of which some check recommendations again. */
  active: RoutineOccurrence[]
  batch: MaintenanceBatch
  onOpenQueue: () => void
}

/** What memory reviews leave to the user. */
export function MaintenanceDecisionInbox({ active, batch, onOpenQueue }: Props) {
  const [isHandled, setHandled] = useState(false)
  const [taskId, setTaskId] = useState<string | null>(null)
  // The id identifies the chosen row, and the index remembers where it stood in case it
  // disappears.
  const [chosen, setChosen] = useState({ id: '', index: 0 })
  // Both hooks run on every render, as React requires a fixed order of hooks. The list not on
  // screen gets null as its name.
  const pending = useDecisions(isHandled ? null : 'pending decisions', ['pending'])
  const handled = useDecisions(isHandled ? 'handled decisions' : null, [...handledDispositions])
  const list = isHandled ? handled : pending
  // Follows whichever list is shown, so news about work reaches the visible one.
  useWorkAttentionChanges(list.changed)
  const { plan, failure: planFailure, refresh: refreshPlan } = usePlan(active, batch, isHandled)

  // What the user reads stays, whatever comes before it. When it has been settled, the next one follows.
  const index = list.rows.findIndex(({ decisionId }) => decisionId === chosen.id)
  // If the chosen row is gone, whatever now stands in its place is taken: after row 2 of 5 is
  // settled, the old row 3 has moved to index 2. Past the end the last row is used, and an empty
  // list gives index -1 and so no decision.
  const decision = list.rows[index === -1 ? Math.min(chosen.index, list.rows.length - 1) : index]
  // Setting state during render makes React render again at once with the new choice. It can't
  // loop, because the ids are equal on the second pass.
  if (decision && decision.decisionId !== chosen.id) choose(decision)
  function choose({ decisionId }: MaintenanceDecision) {
    const place = list.rows.findIndex((one) => one.decisionId === decisionId)
    // A decision not found in the rows would give -1, which is raised to 0 to keep the stored
    // index valid.
    setChosen({ id: decisionId, index: Math.max(0, place) })
  }

  // The list and the plan have to be read together; refreshing only one would leave rows without a
  // matching item or items without a row.
  const changed = () => {
    list.refresh()
    refreshPlan()
    announceWorkAttention()
  }
  const switchView = () => {
    setHandled(!isHandled)
    // The two views have different rows, so the old position means nothing in the other one. Index
    // 0 picks its first decision.
    setChosen({ id: '', index: 0 })
  }
  const itemOf = ({ decisionId }: MaintenanceDecision) =>
    plan?.items.find((item) => item.decisionId === decisionId)
  // A failed first read also ends loading, which lets the notice with its Refresh button stand
  // alone.
  const isLoading = !list.value && !list.failure
  const isBusy = batch.running !== null
  return (
    <section aria-label="Needs your decision" className={styles.inbox}>
      <header className={styles.head}>
        <h2>
          {isHandled ? 'Handled decisions' : headingOf(plan)}{' '}
          {!isHandled && plan && plan.items.length > 0 && <span>{plan.items.length}</span>}
        </h2>
        <Button kind="quiet" small disabled={isBusy} onClick={switchView}>
          {isHandled ? 'Back to pending' : 'View handled decisions'}
        </Button>
      </header>
      {list.failure && (
        <Notice
          tone="danger"
          action={
            <Button small onClick={list.refresh}>
              Refresh
            </Button>
          }
        >
          {isHandled ? list.failure : 'Decisions could not be refreshed. Try again shortly.'}
        </Notice>
      )}
      {!isHandled && !isLoading && (
        <MaintenanceBatchPanel
          batch={batch}
          plan={plan}
          failure={planFailure}
          onRefresh={() => {
            // The panel prefers the batch's failure to the plan's, so without this its old message
            // would stay after a successful refresh.
            batch.forgetFailure()
            changed()
          }}
        />
      )}
      {isLoading && <p role="status">{isHandled ? 'Loading…' : 'Loading decisions…'}</p>}
      {list.value && !decision && (
        <EmptyState
          icon={<ListChecks size={24} strokeWidth={1.5} />}
          title={emptyText(isHandled, plan, planFailure)}
        />
      )}
      {decision && (
        <div className={styles.split}>
          <DecisionList
            key={String(isHandled)}
            list={list}
            itemOf={itemOf}
            isPlanned={isHandled || plan !== undefined}
            batch={batch}
            chosenId={decision.decisionId}
            onChoose={choose}
          />
          <fieldset disabled={isBusy} className={styles.detail}>
            <MaintenanceDecisionDetail
              key={decision.decisionId}
              decision={decision}
              item={itemOf(decision)}
              isChecking={!isHandled && !plan && !planFailure}
              onOpenTask={setTaskId}
              onOpenQueue={onOpenQueue}
              onChanged={changed}
            />
          </fieldset>
        </div>
      )}
      {taskId && (
        <TaskEditorDialog taskId={taskId} onSaved={changed} onClose={() => setTaskId(null)} />
      )}
    </section>
  )
}

function useDecisions(name: string | null, dispositions: MaintenanceDecision['disposition'][]) {
  return useGrowingList<MaintenanceDecision>(
    name,
    (cursor, limit) => BridgeClient.maintenanceDecisions({ dispositions, cursor, limit }),
    50,
  )
}

/** Which recommendations can be applied as they are. */
function usePlan(active: RoutineOccurrence[], batch: MaintenanceBatch, isHandled: boolean) {
  // While a batch runs, the last plan is returned instead of preparing a new one; only if there is
  // none yet is one requested anyway. Passing batch.running as the revision makes its start and
  // end count as changes, so the plan is read again once the batch is over. The callback may refer
  // to read because it runs after the assignment.
  const read = useRefreshed<DecisionBatchPlan>(
    isHandled ? null : 'decision plan',
    // What a batch leaves is only known at its end.
    async (): Promise<DecisionBatchPlan> =>
      (batch.running && read.value) || BridgeClient.prepareMaintenanceBatch(),
    { stateIntervalMs: 1000, revision: batch.running },
  )
  // Ids of all decisions that a waiting or working run is checking again. Runs without such a
  // refresh contribute nothing.
  const refreshed = new Set(
    active.flatMap(({ maintenanceRefresh }) =>
      (maintenanceRefresh?.decisions ?? []).map(({ decisionId }) => decisionId),
    ),
  )
  const { value, failure, refresh } = read
  // Overlays the plan with what is known about rechecks. Setting ready to false is what keeps
  // these items out of the batch and disables their checkbox and apply button, since all of them
  // read that flag.
  const items = value?.items.map((item): DecisionBatchPlan['items'][number] => {
    // Either source is enough: the active runs may already list a decision that the plan, read
    // earlier, still shows as ready.
    if (refreshed.has(item.decisionId) || item.refreshState === 'updating') {
      const reason = 'Updating recommendation automatically. No changes will be applied.'
      return { ...item, ready: false, refreshState: 'updating', reason }
    }
    return item.refreshState === 'paused' ? { ...item, ready: false } : item
  })
  return { plan: value && items && { ...value, items }, failure, refresh }
}

function headingOf(plan: DecisionBatchPlan | undefined) {
  const states = plan?.items.map(({ refreshState }) => refreshState) ?? []
  // One item without a recheck state is enough to need the user. The length is tested first
  // because every() is true for an empty array, which would otherwise end in "Rechecks paused".
  if (!states.length || !states.every(Boolean)) return 'Needs your decision'
  return states.includes('updating') ? 'Updating recommendations' : 'Rechecks paused'
}

/**
 * Used once the list has been read and is empty. Without a plan the text stays cautious: it
 * reports a failed check or one still under way instead of claiming that nothing waits.
 */
function emptyText(isHandled: boolean, plan: unknown, planFailure: string | null) {
  if (isHandled) return 'No handled decisions.'
  if (plan) return 'No decisions waiting.'
  return planFailure ? 'Decision status is unavailable.' : 'Checking decisions…'
}
