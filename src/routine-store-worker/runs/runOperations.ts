/*
 * Binds the run operations of the store to one database. Most of them hand over to a function in a
 * module of its own; what is done here is to validate a run before it is saved, to normalize or
 * sort what is read, and to check the saved heads of latest results against the runs they name.
 */
import { compareTexts } from '../../shared/compareTexts.ts'
import type { RoutineStoreOperations } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import { routineOccurrenceSchema } from '../../shared/records/routineOccurrence.ts'
import { isActiveOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import { normalizeDecisionOnlyPartial } from '../../shared/routines/stepReceipts.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { activeRuns } from './activeRuns.ts'
import { forgetFailuresAhead } from './forgetFailuresAhead.ts'
import { interruptDispatch } from './interruptDispatch.ts'
import { resetTracking } from './resetTracking.ts'
import { forgetResultsAhead, headTime, type ResultOrder, readResultHeads } from './resultHeads.ts'
import { saveOccurrence } from './saveOccurrence.ts'

type Operations = Pick<
  RoutineStoreOperations,
  | 'occurrence'
  | 'recordOccurrence'
  | 'activeOccurrences'
  | 'latestResults'
  | 'interruptDispatch'
  | 'resetTracking'
  | 'forgetFailuresAhead'
  | 'forgetResultsAhead'
>

export function runOperations(database: RoutineDatabase): Operations {
  return {
    occurrence(occurrenceId) {
      // A run that isn't found is passed on as it is, without normalizing.
      const run = database.readTrackedRun(occurrenceId)
      return run && normalizeDecisionOnlyPartial(run)
    },

    recordOccurrence(occurrence) {
      // Parsed before the transaction opens, so a run that breaks the schema is refused without
      // starting a write.
      const run = routineOccurrenceSchema.parse(occurrence)
      database.transaction(() => saveOccurrence(database, run))
    },

    // The earliest due comes first. Runs due at the same moment give a difference of 0 and are
    // ordered by id, which keeps the list stable.
    activeOccurrences: (workspaceId) =>
      activeRuns(database, workspaceId).sort(
        (a, b) =>
          Date.parse(a.scheduledFor) - Date.parse(b.scheduledFor) ||
          compareTexts(a.occurrenceId, b.occurrenceId),
      ),

    latestResults: (order = 'result') => latestResults(database, order),
    interruptDispatch: (interruption) => interruptDispatch(database, interruption),
    resetTracking: (workspaceId, resetAt, keptOccurrenceIds) =>
      resetTracking(database, workspaceId, resetAt, keptOccurrenceIds),
    forgetFailuresAhead: (workspaceId, now) => forgetFailuresAhead(database, workspaceId, now),
    forgetResultsAhead: (workspaceId, now) => forgetResultsAhead(database, workspaceId, now),
  }
}

function latestResults(database: RoutineDatabase, order: ResultOrder) {
  const workspaceId = database.config('workspaceId')
  // A store not yet bound to a workspace has no results.
  if (workspaceId === null) return []
  const { heads } = readResultHeads(database, workspaceId, order)
  // A saved head counts only while its run still bears it out: not excluded, ended, still with
  // that routine, and with the same time. If a head says 9:00 and its run now gives 10:00, the run
  // is left out rather than shown under a stale entry.
  return database
    .readRuns(heads.map(({ occurrenceId }) => occurrenceId))
    .filter(
      ({ row, run }) =>
        row.excluded === 0 &&
        !isActiveOccurrence(run) &&
        heads.some(
          ({ occurrenceId, routineId, time }) =>
            occurrenceId === run.occurrenceId &&
            run.routineIds.includes(routineId) &&
            time === headTime(order, run),
        ),
    )
    .map(({ run }) => run)
}
