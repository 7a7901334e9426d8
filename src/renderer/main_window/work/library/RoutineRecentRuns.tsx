/*
 * Lists a routine's past runs, up to ten to a page, with a button for each that opens it. The
 * first page loads when the component mounts; later ones load on request and are added below. Runs
 * and cursor are set together, so the cursor belongs to the end of what is shown. A failed load
 * changes neither, and trying again asks for the same page.
 */
import { useEffect, useState } from 'react'
import type { RoutineOccurrence } from '../../../../shared/records/routineOccurrence.ts'
import type { RoutineId } from '../../../../shared/records/routines.ts'
import { occurrenceTime } from '../../../../shared/routines/buildRoutineIssues.ts'
import { isActiveOccurrence } from '../../../../shared/routines/occurrenceAdmission.ts'
import { normalizeDecisionOnlyPartial } from '../../../../shared/routines/stepReceipts.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { OutcomeBadge } from '../../shell/routines/OutcomeBadge.tsx'
import { routineRunStatus, routineRunStatusLabel } from '../../shell/routines/runStatus.ts'
import { useAction } from '../../shell/state/useAction.ts'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import styles from './RoutineDetailDialog.module.css'

interface Props {
  routineId: RoutineId
  /**
   * Blocks opening a run and loading more, while the runs already loaded stay visible.
   */
  disabled: boolean
  onOpenRun: (occurrenceId: string) => void
}

interface Loaded {
  runs: RoutineOccurrence[]
  /** Undefined before the first page, null after the last. */
  cursor?: string | null
}

export function RoutineRecentRuns({ routineId, disabled, onOpenRun }: Props) {
  const formatTime = useTimeFormat()
  const [{ runs, cursor }, setLoaded] = useState<Loaded>({ runs: [] })
  const { run, running, failure } = useAction()
  const isLoading = running !== null
  // Asks for the page at the cursor: with 10 runs shown, a page of 4 makes 14, and a null
  // nextCursor then takes the button away.
  const load = () =>
    run('load', async (signal) => {
      const page = await BridgeClient.routineHistory({ routineIds: [routineId], cursor, limit: 10 })
      // An aborted load must not touch the state, or its page would be added after nobody wants it
      // any more.
      if (signal.aborted) return
      // Builds on the runs of the render that started the load. The button is disabled while one
      // is under way, which keeps a second click from adding the same page twice.
      setLoaded({ runs: [...runs, ...page.items], cursor: page.nextCursor })
    })
  // biome-ignore lint/correctness/useExhaustiveDependencies: the first page; the user asks for others.
  useEffect(() => void load(), [])

  return (
    <section aria-label="Routine history" className={styles.runs}>
      <h3>Recent runs</h3>
      {runs.length > 0 && (
        <ul>
          {runs.map((run) => {
            // Inside this callback, run is the occurrence and hides the run of useAction.
            const status = routineRunStatus(run.state === 'running', run)
            return (
              <li key={run.occurrenceId}>
                <button
                  type="button"
                  className={styles.run}
                  disabled={disabled}
                  onClick={() => onOpenRun(run.occurrenceId)}
                >
                  <OutcomeBadge outcome={normalizeDecisionOnlyPartial(run).state} />
                  {isActiveOccurrence(run) && run.state !== 'running'
                    ? 'Queued'
                    : routineRunStatusLabel(status, run).label}
                  <small>{formatTime(occurrenceTime(run), 'weekdayDateTime')}</small>
                </button>
              </li>
            )
          })}
        </ul>
      )}
      {isLoading && (
        <p role="status" className={styles.quiet}>
          Loading history…
        </p>
      )}
      {failure && <Notice tone="danger">{failure}</Notice>}
      {!isLoading && !failure && !runs.length && <p className={styles.quiet}>No runs yet.</p>}
      {(cursor || failure) && (
        <Button kind="quiet" small disabled={isLoading || disabled} onClick={load}>
          {failure ? 'Try again' : 'More runs'}
        </Button>
      )}
    </section>
  )
}
