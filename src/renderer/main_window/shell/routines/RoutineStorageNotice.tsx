/*
 * Shows a loading panel until storage is reported as blocked with a problem, then that problem in
 * a `RoutineProblemNotice` whose recovery is another storage check.
 */
import type { RoutineStorageStatus } from '../../../../shared/records/routineStorage.ts'
import { LoadingPanel } from '../elements/LoadingPanel.tsx'
import { RoutineProblemNotice } from './RoutineProblemNotice.tsx'
import styles from './recovery.module.css'

interface Props {
  status: RoutineStorageStatus
  checking: boolean
  onCheck: () => void
}

/** Stands in place of what can't be shown while routines can't save their work. */
export function RoutineStorageNotice({ status, checking, onCheck }: Props) {
  const { state, reason, problem } = status
  // Both are needed: 'blocked' without a problem still shows the loading panel, as the notice
  // would have nothing to say.
  if (state !== 'blocked' || !problem) {
    return (
      <LoadingPanel>
        {reason ? 'Routines will resume automatically.' : 'Checking routines…'}
      </LoadingPanel>
    )
  }
  // For 'report-problem' the main button opens the feedback, so the check needs a button of its
  // own. Otherwise `onRecover` already leads to it.
  return (
    <section aria-label="Routine storage" className={styles.card}>
      <RoutineProblemNotice
        problem={problem}
        retryable={false}
        busy={checking}
        onRecover={onCheck}
        onNavigate={() => {}}
        onRecheckStorage={problem.action === 'report-problem' ? onCheck : undefined}
      />
    </section>
  )
}
