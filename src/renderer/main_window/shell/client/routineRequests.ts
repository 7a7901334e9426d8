/*
 * Offers the routine channels of the bridge as plain functions. Reads that several parts of the
 * window may want together go through readShared, which keys them by channel and request; the
 * others reach invoke directly, by hand or through ask and send, so two equal calls make two
 * requests.
 */
import type { RequestInput } from '../../../../shared/contract/ChannelContract.ts'
import type { RoutineIssue } from '../../../../shared/records/routineOverview.ts'
import { readShared } from './readShared.ts'
import { ask, type Field, invoke, send } from './requests.ts'

/** Routines and what they ask of the user. */
export const routineRequests = {
  routineOverview: () => readShared('routines.overview', {}),
  routineStorageStatus: () => readShared('routines.storage.status', {}),
  routineQueue: () => readShared('routines.queue', {}),
  // The query enters the shared key through JSON.stringify, so two queries share an answer only if
  // their fields also stand in the same order.
  routineHistory: (query: RequestInput<'routines.history'>) =>
    readShared('routines.history', query),
  routineOccurrence: (occurrenceId: string) => readShared('routines.occurrence', { occurrenceId }),
  maintenanceDecisions: (query: RequestInput<'routines.decisions'>) =>
    readShared('routines.decisions', query),
  prepareMaintenanceBatch: () => readShared('routines.decisions.prepare', {}),

  recheckRoutineStorage: ask('routines.storage.recheck'),
  updateRoutinePreference: send('routines.preference.update'),
  // The rebuild field travels only when it is true, because spreading false adds nothing:
  // runRoutineNow(id) sends just the routineId and an empty targetIds.
  runRoutineNow: (
    routineId: Field<'routines.runNow', 'routineId'>,
    targetIds: string[] = [],
    rebuild = false,
  ) => invoke('routines.runNow', { routineId, targetIds, ...(rebuild && { rebuild }) }),
  retryRoutine: (occurrenceId: string, stepId?: string) =>
    invoke('routines.retry', { occurrenceId, stepId }),
  cancelRoutine: (occurrenceId: string) => invoke('routines.cancel', { occurrenceId }),
  // The id is renamed to issueId, and lastSeenAt comes from the record in the caller's hands, so
  // the request says which sighting of the issue is dismissed.
  dismissRoutineIssue: ({ id, occurrenceId, lastSeenAt }: RoutineIssue) =>
    invoke('routines.issue.dismiss', { issueId: id, occurrenceId, lastSeenAt }),
  inspectRoutineHistory: send('routines.history.inspect'),
  undoRoutineHistory: (token: string) => invoke('routines.history.undo', { token }),
  clearRoutineHistory: ask('routines.history.clear'),
  resetRoutineTracking: ask('routines.tracking.reset'),
  resolveMaintenanceDecision: send('routines.decision.resolve'),
  undoMaintenanceDecision: (decisionId: string) => invoke('routines.decision.undo', { decisionId }),
  refreshMaintenanceDecision: (decisionId: string, expectedRevision: string) =>
    invoke('routines.decision.refresh', { decisionId, expectedRevision }),
  applyMaintenanceBatch: send('routines.decisions.apply'),
  undoMaintenanceBatch: send('routines.decisions.undo'),
}
