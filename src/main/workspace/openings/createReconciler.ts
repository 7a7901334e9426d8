import type { RoutineStore } from '../../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { RoutineId } from '../../../shared/records/routines.ts'
import { LocalReconciler } from '../../../supervision/effects/LocalReconciler.ts'
import { readRoutinePolicy } from '../readRoutinePolicy.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'
import { healthEvidence } from './healthEvidence.ts'

/** Settles what ended runs have left half done in the memory. */
export function createReconciler(opening: WorkspaceOpening, store: RoutineStore) {
  const { desktop, memory } = opening.application
  const { workspaceId } = opening.manifest
  return new LocalReconciler({
    store,
    memory,
    clock: desktop.clock,
    health: healthEvidence(opening),
    async isPermitted(routineId: RoutineId) {
      if (opening.signal.aborted) return false
      const { globalPaused, memoryMaintenance } = await readRoutinePolicy(opening)
      // Whoever lets the memory be repaired by itself also has half of a repair taken back.
      const isMaintained = !memoryMaintenance.paused && memoryMaintenance.mode !== 'observe'
      if (globalPaused || (routineId.startsWith('memory-') && !isMaintained)) return false
      const preferences = await store.preferences(workspaceId)
      return preferences.some((routine) => routine.routineId === routineId && routine.enabled)
    },
  })
}
