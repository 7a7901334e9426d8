/*
 * Lists the runs as buttons, each with its outcome, routines and scheduled time, and offers to
 * load older ones. The rows come from the growing list of the parent, but pass through a steadying
 * step that holds them still while the user is at the list. Choosing a run only reports its id;
 * the parent passes the choice back as chosenId.
 */
import type { RoutineOccurrence } from '../../../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../../../shared/records/routineOverview.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { useListHold } from '../../shell/elements/useListHold.ts'
import { useSteadyRows } from '../../shell/elements/useSteadyRows.ts'
import { OutcomeBadge } from '../../shell/routines/OutcomeBadge.tsx'
import { outcomeLabel, type RunOutcome, routineTitles } from '../../shell/routines/routineLabels.ts'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import type { useGrowingList } from '../useGrowingList.ts'
import styles from './RoutineHistoryPanel.module.css'
import { shownOutcome } from './recoveryState.ts'

interface Props {
  /**
   * The whole list object is handed down, so this component reads the same rows and paging state
   * as the parent.
   */
  history: ReturnType<typeof useGrowingList<RoutineOccurrence>>
  issues: RoutineIssue[] | undefined
  chosenId: string | null
  onChoose: (occurrenceId: string) => void
}

export function RunList({ history, issues, chosenId, onChoose }: Props) {
  const formatTime = useTimeFormat()
  const { value, failure, rows, pages, hasMore, isGrowing, loadMore } = history
  // Each run that begins comes to the top, and would push another one under the pointer.
  const hold = useListHold(String(pages))
  // The hook works on groups, so all runs go in as one group without a name, and only the first
  // group is taken out. Rows are matched by occurrenceId. What is drawn below is this steadied
  // copy, which can lag behind rows while the hold lasts.
  const [shown] = useSteadyRows(
    [{ name: '', items: rows }],
    ({ occurrenceId }) => occurrenceId,
    hold.isHeld,
  )
  // After a first read that failed, this is skipped and the list stays empty; the parent shows the
  // failure. The text for an empty History needs a value, so a failure isn't mistaken for having
  // no runs.
  if (!value && !failure) return <p role="status">Loading history…</p>
  return (
    <>
      {value && !rows.length && <p className={styles.quiet}>No runs in History.</p>}
      <ul {...hold.area} data-runs>
        {shown?.items.map((run) => {
          const { occurrenceId, routineIds, scheduledFor, setup } = run
          // Worked out once per row, so that the tone, badge and label agree. An outcome missing
          // from tones gives undefined, and React then leaves the data-tone attribute out.
          const outcome = shownOutcome(run, issues)
          return (
            <li key={occurrenceId}>
              <button
                type="button"
                className={styles.run}
                aria-current={occurrenceId === chosenId || undefined}
                data-tone={tones[outcome]}
                onClick={() => onChoose(occurrenceId)}
              >
                <OutcomeBadge outcome={outcome} />
                <strong>{routineTitles(routineIds)}</strong>
                <small>
                  {formatTime(scheduledFor, 'weekdayDateTime')} ·{' '}
                  <span className={styles.outcome}>{outcomeLabel(outcome)}</span>
                  {setup && ' · Initial setup'}
                </small>
              </button>
            </li>
          )
        })}
      </ul>
      {hasMore && (
        <Button kind="quiet" small disabled={isGrowing} onClick={loadMore}>
          {isGrowing ? 'Loading…' : 'Load 50 older runs'}
        </Button>
      )}
    </>
  )
}

/** Only what did not go well stands out, so that a week can be skimmed. */
const tones: Partial<Record<RunOutcome, string>> = {
  partial: 'warning',
  recovered: 'warning',
  superseded: 'warning',
  failed: 'danger',
  blocked: 'danger',
}
