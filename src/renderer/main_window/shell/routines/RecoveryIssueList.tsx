import type { RoutineOccurrence } from '../../../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../../../shared/records/routineOverview.ts'
import { routineTitle } from '../../../../shared/routines/BuiltInRoutines.ts'
import {
  groupIssuesByIncident,
  userActionIssue,
} from '../../../../shared/routines/issueAttention.ts'
import { RecoveryIssueCard } from './RecoveryIssueCard.tsx'
import styles from './recovery.module.css'

interface Props {
  issues: RoutineIssue[]
  /** The runs that have not ended; some wait until a matter is settled. */
  active: RoutineOccurrence[]
  onChanged: () => void
  /** Shows a run in History. */
  onOpenRun: (occurrenceId: string) => void
}

/** The failures that only the user can end, one card for each matter. */
export function RecoveryIssueList({ issues, active, ...actions }: Props) {
  const groups = groupIssuesByIncident(issues)
  if (groups.length === 0) return null
  return (
    <section aria-label="Needs recovery" className={styles.list}>
      <h2>
        Needs recovery <span className={styles.count}>{groups.length}</span>
      </h2>
      {groups.map(({ key, issues: [first, ...others] }) => (
        <RecoveryIssueCard
          key={key}
          issue={first!}
          others={others}
          title={nameRoutines([first!, ...others], active)}
          {...actions}
        />
      ))}
    </section>
  )
}

/** All that can't go on: the routines that have failed, and those that wait instead of failing, too. */
function nameRoutines(issues: RoutineIssue[], active: RoutineOccurrence[]) {
  const failed = issues.map(({ routineId }) => routineId)
  const incidentIds = issues.flatMap(
    (issue) => userActionIssue(issue)?.problem?.supervision?.incidentIds ?? [],
  )
  const waiting = active
    .filter(({ dispatch }) => incidentIds.includes(dispatch?.dependencyWait?.incidentId ?? ''))
    .flatMap(({ routineIds }) => routineIds)
  return [...new Set([...failed, ...waiting])].map(routineTitle).join(' · ')
}
