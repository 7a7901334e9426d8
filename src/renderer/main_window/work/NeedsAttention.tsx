/*
 * Stacks the recovery issues above the inbox of maintenance decisions and gives both the active
 * runs. It keeps no state: the overview and the batch belong to the caller, and what the user does
 * goes back up through callbacks.
 */
import type { RoutineOverview } from '../../../shared/records/routineOverview.ts'
import { RecoveryIssueList } from '../shell/routines/RecoveryIssueList.tsx'
import { MaintenanceDecisionInbox } from './decisions/MaintenanceDecisionInbox.tsx'
import type { MaintenanceBatch } from './decisions/useMaintenanceBatch.ts'
import styles from './WorkPage.module.css'

interface Props {
  overview: RoutineOverview | undefined
  batch: MaintenanceBatch
  onChanged: () => void
  onOpenRun: (occurrenceId: string) => void
  onOpenQueue: () => void
}

/** All that waits for the user: failures first, then recommendations. */
export function NeedsAttention({ overview, batch, onChanged, onOpenRun, onOpenQueue }: Props) {
  // Until an overview is known both lists are empty, so the two parts render without waiting for
  // it.
  const { issues = [], active = [] } = overview ?? {}
  return (
    <div className={styles.attention}>
      <RecoveryIssueList
        issues={issues}
        active={active}
        onChanged={onChanged}
        onOpenRun={onOpenRun}
      />
      <MaintenanceDecisionInbox active={active} batch={batch} onOpenQueue={onOpenQueue} />
    </div>
  )
}
