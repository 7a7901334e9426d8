/*
 * Checks a run against what is stored, writes its row and brings what depends on it up to date.
 * The guards all come before the row is written and throw if the run may not be saved. A save that
 * changes nothing but progress then stops after the row; any other also settles issues, renews the
 * latest results and, for a cancelled run, stops the work linked to it. The caller has to open the
 * transaction, so that these writes belong together.
 */
import { isDeepStrictEqual } from 'node:util'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { buildRoutineIssues } from '../../shared/routines/buildRoutineIssues.ts'
import { isActiveOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { columnsOf } from '../database/recordRows.ts'
import { rawIssues, reproject } from '../issues/savedIssues.ts'
import { settleAtPresent } from '../issues/settleAtPresent.ts'
import { settleFromRun } from '../issues/settleFromRun.ts'
import { recordManualRetry } from '../metrics/manualInterventions.ts'
import { stopLinkedWork } from '../work/stopLinkedWork.ts'
import { recordResult } from './resultHeads.ts'
import { assertDispatchCurrent, assertPreferenceRevision } from './runGuards.ts'

/** The one way to save a run, inside a write. Only runtime admission binds a run to its AI account. */
export function saveOccurrence(
  database: RoutineDatabase,
  run: RoutineOccurrence,
  { bindsRuntime = false } = {},
) {
  const { occurrenceId, workspaceId, generation = 0 } = run
  database.bindWorkspace(workspaceId)
  assertPreferenceRevision(run, database.config(`preferences:${workspaceId}`) ?? [])
  const stored = database.records.readRun(occurrenceId)
  assertDispatchCurrent(stored?.run, run, bindsRuntime)
  if (generation !== (database.config(`generation:${workspaceId}`) ?? 0)) {
    throw new ProductError('cancelled', 'This routine belongs to an earlier workspace state.')
  }
  // A cancelled run may be saved again as cancelled, but no other state can bring it back.
  const isStopped = stored?.run.state === 'cancelled' && run.state !== 'cancelled'
  if (stored?.row.excluded === 1 || isStopped) {
    throw new ProductError('cancelled', 'This routine work has stopped.')
  }
  // Keeps the hot mark as stored, because this path doesn't look at the issues that decide it.
  if (stored && isOnlyProgress(stored.run, run))
    return writeRow(database, run, stored.row.hot === 1)

  const issues = rawIssues(database, workspaceId)
  // True only when a stored run goes from active to ended with this save. A run first saved as
  // already ended doesn't count, so it can't displace a head that lies ahead of it in time.
  const endsNow = stored ? isActiveOccurrence(stored.run) && !isActiveOccurrence(run) : false
  const settle = endsNow ? settleAtPresent : settleFromRun
  settle(database, run, issues)
  const mayChangeIssues = issues.length > 0 || buildRoutineIssues([run], workspaceId).length > 0
  // The row has to be there before the result is recorded, since damaged heads are found anew by a
  // search through the rows.
  writeRow(database, run, mayChangeIssues)
  recordResult(database, run, endsNow)
  if (mayChangeIssues) reproject(database, workspaceId)
  recordManualRetry(database, run)
  if (run.state === 'cancelled') {
    stopLinkedWork(database, occurrenceId, 'cancelled', run.completedAt ?? run.scheduledFor)
  }
}

/** A run saves its progress all the time, and nothing else is found by that. */
function isOnlyProgress(stored: RoutineOccurrence, next: RoutineOccurrence) {
  // An active run saved again without any change counts as progress too. One that has ended takes
  // the full path even if only its progress differs.
  const withoutProgress = ({ progress: _, ...run }: RoutineOccurrence) => run
  return (
    isActiveOccurrence(next) && isDeepStrictEqual(withoutProgress(stored), withoutProgress(next))
  )
}

/**
 * For a run that is already there, the workspace and routine columns keep what the first save
 * wrote; the payload is replaced as a whole.
 */
function writeRow(database: RoutineDatabase, run: RoutineOccurrence, isHot: boolean) {
  database.sql
    .prepare(
      `INSERT INTO runs (id, workspace, state, scheduled, result_time, completed, routine, message,
          hot, payload)
        VALUES (@id, @workspace, @state, @scheduled, @result_time, @completed, @routine, @message,
          @hot, @payload)
        ON CONFLICT (id) DO UPDATE SET state = @state, scheduled = @scheduled,
          result_time = @result_time, completed = @completed, message = @message, hot = @hot,
          payload = @payload`,
    )
    .run({ ...columnsOf(run), hot: Number(isHot), payload: JSON.stringify(run) })
}
