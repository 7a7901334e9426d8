/*
 * Decides whether a run that starts by itself may begin, from the saved state and not from what
 * the caller believes. Both operations parse their input first, then check and save inside one
 * transaction, so nothing can change between the check and the save. A refusal leaves the
 * transaction callback as false before anything is saved. New evidence is stored as a queued run,
 * while maintenance that waits for an idle computer is moved into its next dispatch turn and
 * starts a half-hour pause for its workspace.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineStoreOperations } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import { routineOccurrenceSchema } from '../../shared/records/routineOccurrence.ts'
import {
  type ActiveMaintenanceAdmission,
  activeMaintenanceAdmissionSchema,
  isStaleIdleMaintenance,
} from '../../shared/routines/activeMaintenance.ts'
import { BuiltInRoutines } from '../../shared/routines/BuiltInRoutines.ts'
import { beginDispatchTurn } from '../../shared/routines/dispatchTurns.ts'
import { isActiveOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { evidenceControlsMatch } from './evidenceControls.ts'
import { saveOccurrence } from './saveOccurrence.ts'

type Operations = Pick<RoutineStoreOperations, 'admitEvidence' | 'admitActiveMaintenance'>

/**
 * The pause between two such starts in a workspace, and also the longest remaining wait that is
 * believed.
 */
const activeMaintenanceIntervalMs = 30 * 60_000

/** Admissions that are decided here, since what the scheduler knows may be out of date. */
export function admissionOperations(database: RoutineDatabase): Operations {
  return {
    admitEvidence(occurrence) {
      const run = routineOccurrenceSchema.parse(occurrence)
      const isAutomaticSourceWork =
        run.sourceRevision !== undefined &&
        run.sourceControls !== undefined &&
        run.routineIds.length === 1 &&
        run.origin === 'normal' &&
        run.trigger === 'catch-up' &&
        run.state === 'queued'
      if (!isAutomaticSourceWork) {
        throw new ProductError(
          'validation-failed',
          'Evidence admission requires automatic source work.',
        )
      }
      return database.transaction(() => {
        const isKnown = database.records.readRun(run.occurrenceId) !== null
        // An id that is already saved is refused whatever became of its run, so evidence that is
        // reported twice starts one run.
        if (isKnown || !evidenceControlsMatch(database, run)) return false
        saveOccurrence(database, run)
        return true
      })
    },

    admitActiveMaintenance(given) {
      const admission = activeMaintenanceAdmissionSchema.parse(given)
      const { workspaceId } = admission
      const now = new Date(admission.at)
      const started = database.transaction(() => {
        const eligibleAt = database.config(`active-maintenance:${workspaceId}`)
        // With a saved time of 09:00, a request at 08:59 has 60,000 ms left and is refused; at
        // 09:00 nothing is left and it passes. No saved time counts as no wait.
        const waitMs = eligibleAt ? Date.parse(eligibleAt) - now.getTime() : 0
        // Only a clock that was wrong can have asked for a longer wait.
        if (waitMs > 0 && waitMs <= activeMaintenanceIntervalMs) return false
        const waiting = findWaitingMaintenance(database, admission)
        if (!waiting) return false
        const run = beginDispatchTurn(waiting, now, 'active')
        saveOccurrence(database, run)
        const next = new Date(now.getTime() + activeMaintenanceIntervalMs)
        // Written only after a run was found and saved, so a refused request does not use up the
        // half hour.
        database.put(`active-maintenance:${workspaceId}`, next.toISOString())
        return run
      })
      return started || null
    },
  }
}

function findWaitingMaintenance(
  database: RoutineDatabase,
  { workspaceId, occurrenceId, generation, turn, at }: ActiveMaintenanceAdmission,
) {
  // The generation and turn must be those that the caller saw, where a run without them counts as
  // 0. A request that was made before the run moved on therefore finds nothing.
  const run = database.readTrackedRun(occurrenceId)
  const isWaiting =
    run !== null &&
    isActiveOccurrence(run) &&
    run.state !== 'running' &&
    run.workspaceId === workspaceId &&
    (run.generation ?? 0) === generation &&
    (run.dispatch?.turn ?? 0) === turn &&
    isStaleIdleMaintenance(run, BuiltInRoutines, new Date(at))
  return isWaiting ? run : null
}
