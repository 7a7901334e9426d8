import type { RoutineIssue } from '../../../../shared/records/routineOverview.ts'
import { routineTitle } from '../../../../shared/routines/BuiltInRoutines.ts'
import { groupIssuesByIncident } from '../../../../shared/routines/issueAttention.ts'
import { RecoveryIssueCard } from './RecoveryIssueCard.tsx'
import styles from './recovery.module.css'

interface Props {
  issues: RoutineIssue[]
  onChanged: () => void
  /** Shows a run in History. */
  onOpenRun: (occurrenceId: string) => void
}

/** The failures that only the user can end, one card for each matter. */
export function RecoveryIssueList({ issues, ...actions }: Props) {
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
          title={[
            ...new Set([first!, ...others].map(({ routineId }) => routineTitle(routineId))),
          ].join(' · ')}
          {...actions}
        />
      ))}
    </section>
  )
}
