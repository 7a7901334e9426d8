import type { EffectDisposition } from '../shared/node/supervision/workEffects.ts'
import type { RoutineOccurrence } from '../shared/records/routineOccurrence.ts'
import type { RoutineId } from '../shared/records/routines.ts'

/** What has become of the memory changes of one routine of a run. */
export interface EffectReconciliation {
  /**
   * `safe`: they are settled, or there never were any, so the work may be done again. `deferred`:
   * nothing can be said yet, as for a run that has not ended. `uncertain`: they can't be proved.
   */
  status: 'safe' | 'deferred' | 'uncertain'
  /** The same while nothing has changed. */
  evidenceRevision: string
  /** Only of changes that are safe. */
  disposition?: EffectDisposition
}

/** Finishes or takes back what an ended run has left half done in the memory. */
export interface EffectReconciler {
  /** Never fails. Each call goes on where the last one has stopped. */
  reconcile(run: RoutineOccurrence, routineId: RoutineId): Promise<EffectReconciliation>
}
