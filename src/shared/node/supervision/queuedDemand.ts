/*
 * Condenses the state of a waiting run into a fingerprint, and later tells whether the run still
 * matches the entry that was recorded for it. The check computes the fingerprint again from the
 * run as it is now, so a change to any value that goes into it makes the entry outdated.
 */
import type { RoutineOccurrence } from '../../records/routineOccurrence.ts'
import { isActiveOccurrence } from '../../routines/occurrenceAdmission.ts'
import { sha256Hex } from '../sha256Hex.ts'
import type { QueuedDemandEntry } from './dependencyIncident.ts'

/** Changes with all of a waiting run that its demand rests on. */
export function queuedDemandFingerprint(occurrence: RoutineOccurrence) {
  const { workspaceId, occurrenceId, generation = 0, dispatch, state } = occurrence
  const { routineIds, targetIds, requestedProfile, scheduledFor } = occurrence
  // The order of this list is part of the digest: moving or adding an element would make recorded
  // entries stop matching. An absent generation or turn gives the same fingerprint as 0.
  return sha256Hex(
    JSON.stringify([
      workspaceId,
      occurrenceId,
      generation,
      dispatch?.turn ?? 0,
      state,
      routineIds,
      targetIds,
      requestedProfile,
      occurrence.sourceControls ?? null,
      scheduledFor,
      occurrence.demand ?? null,
    ]),
  )
}

/** Whether a run still waits as it did when its demand was recorded. */
export function isQueuedDemandCurrent(
  occurrence: RoutineOccurrence | null,
  entry: QueuedDemandEntry,
  workspaceId: string,
) {
  // A null run fails at the first comparison. The routine is checked separately, because the
  // fingerprint covers the run's whole list but not which routine the entry is for.
  return (
    occurrence?.workspaceId === workspaceId &&
    occurrence.occurrenceId === entry.occurrenceId &&
    occurrence.routineIds.includes(entry.routineId) &&
    (occurrence.generation ?? 0) === entry.generation &&
    isActiveOccurrence(occurrence) &&
    queuedDemandFingerprint(occurrence) === entry.fingerprint
  )
}
