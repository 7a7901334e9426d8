/*
 * Shows the list of runs on one side and the details of the chosen run on the other. The list
 * grows page by page, while the chosen run is read separately by its id, so it can be shown even
 * when its page isn't loaded. The parent owns the choice of run and the routine filter, and is
 * told when either should change. Clearing and resetting first wait for the bridge, then trim the
 * list at once and refresh it.
 */
import { useEffect } from 'react'
import type { RoutineOccurrence } from '../../../../shared/records/routineOccurrence.ts'
import type {
  RoutineIssue,
  RoutineProgressEvent,
} from '../../../../shared/records/routineOverview.ts'
import type { RoutineId } from '../../../../shared/records/routines.ts'
import { routineTitle } from '../../../../shared/routines/BuiltInRoutines.ts'
import { isActiveOccurrence } from '../../../../shared/routines/occurrenceAdmission.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { ScrollArea } from '../../shell/elements/ScrollArea.tsx'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import { announceWorkAttention } from '../../shell/state/workAttention.ts'
import { useGrowingList } from '../useGrowingList.ts'
import type { RoutineActions } from '../useRoutineActions.ts'
import { ClearHistoryDialog } from './ClearHistoryDialog.tsx'
import styles from './RoutineHistoryPanel.module.css'
import { RunDetail } from './RunDetail.tsx'
import { RunList } from './RunList.tsx'
import { SavedChangesPanel } from './SavedChangesPanel.tsx'

interface Props {
  /** Lists only its runs. */
  routineId: RoutineId | null
  runId: string | null
  /** Undefined while they aren't known. */
  issues: RoutineIssue[] | undefined
  progress: RoutineProgressEvent | null
  actions: RoutineActions
  onChooseRun: (occurrenceId: string) => void
  /** The chosen run is no longer there. */
  onForgetRun: () => void
  onShowAll: () => void
  onCleared: () => void
}

/** The runs of the last 90 days, and what the chosen one has done. */
export function RoutineHistoryPanel(props: Props) {
  const { routineId, runId, issues, progress, actions } = props
  const { onChooseRun, onForgetRun, onShowAll, onCleared } = props
  // The name contains the routine, so each filter has a list of its own. An empty routineIds asks
  // for all routines.
  const history = useGrowingList<RoutineOccurrence>(
    `routine history ${routineId ?? ''}`,
    (cursor, limit) =>
      BridgeClient.routineHistory({ routineIds: routineId ? [routineId] : [], cursor, limit }),
    500,
  )
  const chosen = useRun(runId, progress, onForgetRun)
  // The fresh read wins. Until it arrives, the row from the list fills in, so a run picked from
  // the list shows without a loading text.
  const run =
    chosen.value ?? history.rows.find(({ occurrenceId }) => occurrenceId === runId) ?? null

  /** What stays is still at work. */
  const forget = (isKept: (run: RoutineOccurrence) => boolean) => {
    // Drops the removed rows without waiting for the refresh. nextCursor becomes null because the
    // old cursor belongs to the list as it was before.
    history.amend(({ items }) => ({ items: items.filter(isKept), nextCursor: null }))
    history.refresh()
    // If the chosen run was among those removed, the parent must let go of it, or the detail side
    // would keep asking for it.
    if (run && !isKept(run)) onForgetRun()
    onCleared()
  }
  const clear = async () => {
    const result = await BridgeClient.clearRoutineHistory()
    // Clearing keeps runs that are still active. It isn't reached if the bridge call fails, so the
    // list then stays as it was.
    forget(isActiveOccurrence)
    return result
  }
  const reset = async () => {
    const result = await BridgeClient.resetRoutineTracking()
    // Stricter than clearing: only running ones stay, since a reset cancels queued runs too.
    forget(({ state }) => state === 'running')
    // A reset also removes recovery issues, so whatever shows work that needs attention has to be
    // told.
    announceWorkAttention()
    return result
  }

  return (
    <div className={styles.history} data-fills-page>
      <ScrollArea className={styles.list}>
        <header className={styles.head}>
          <div>
            <p className={styles.quiet}>90-day local record</p>
            <h2>{routineId ? `${routineTitle(routineId)} history` : 'Automation history'}</h2>
          </div>
          <ClearHistoryDialog onClear={clear} onReset={reset} />
        </header>
        {routineId && (
          <Button kind="quiet" small onClick={onShowAll}>
            View all routine history
          </Button>
        )}
        {history.failure && (
          <Notice tone="danger">History could not be refreshed. Try again shortly.</Notice>
        )}
        <RunList history={history} issues={issues} chosenId={runId} onChoose={onChooseRun} />
      </ScrollArea>
      <ScrollArea key={runId} className={styles.detail}>
        {run && <RunDetail run={run} issues={issues} actions={actions} />}
        {run && <SavedChangesPanel occurrenceId={run.occurrenceId} />}
        {!run && runId && !chosen.failure && <p role="status">Loading run details…</p>}
        {!run && runId && chosen.failure && (
          <Notice tone="danger" onRetry={chosen.refresh}>
            This refresh history could not be loaded.
          </Notice>
        )}
        {!runId && <p className={styles.quiet}>Select a run</p>}
      </ScrollArea>
    </div>
  )
}

/** The chosen run as it is now. */
function useRun(
  occurrenceId: string | null,
  progress: RoutineProgressEvent | null,
  onGone: () => void,
) {
  // Null while no run is chosen; the reader below asserts that an id is there.
  const name = occurrenceId && `routine run ${occurrenceId}`
  // Progress of another run gives null, so only phases of the chosen run alter the revision.
  const phase = progress?.occurrenceId === occurrenceId ? progress?.phase : null
  const run = useRefreshed(name, () => BridgeClient.routineOccurrence(occurrenceId!), {
    stateIntervalMs: 1000,
    revision: phase,
  })
  // Null is the answer that the run doesn't exist. Undefined means no answer yet and must not drop
  // the choice.
  const isGone = run.value === null
  // biome-ignore lint/correctness/useExhaustiveDependencies: told once.
  useEffect(() => {
    if (isGone) onGone()
  }, [isGone])
  return run
}
