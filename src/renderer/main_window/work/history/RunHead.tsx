/*
 * Renders the heading of a run: how it came about, its routines, its outcome and its scheduled
 * time.
 */
import type { RoutineOccurrence } from '../../../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../../../shared/records/routineOverview.ts'
import { titleCaseSlug } from '../../shell/helpers/titleCaseSlug.ts'
import { outcomeLabel, routineTitles } from '../../shell/routines/routineLabels.ts'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import styles from './RunDetail.module.css'
import { shownOutcome } from './recoveryState.ts'

interface Props {
  run: RoutineOccurrence
  issues: RoutineIssue[] | undefined
}

export function RunHead({ run, issues }: Props) {
  const formatTime = useTimeFormat()
  // setup takes precedence over the trigger. The outcome shown further down comes from
  // shownOutcome, which also weighs the issues, so it can differ from the run's stored state.
  const { setup, trigger, routineIds, scheduledFor } = run
  return (
    <header className={styles.head}>
      <p>{setup ? 'Initial setup' : `${titleCaseSlug(trigger)} occurrence`}</p>
      <h2>{routineTitles(routineIds)}</h2>
      <p>
        {outcomeLabel(shownOutcome(run, issues))} · {formatTime(scheduledFor, 'weekdayDateTime')}
      </p>
    </header>
  )
}
