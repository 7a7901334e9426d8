import type { RoutineDispatch } from '../../records/routineOccurrence.ts'
import type { DependencyIncident } from '../supervision/dependencyIncident.ts'
import type { EffectRollback } from '../supervision/effectRecovery.ts'
import type { RecoveryEpisode } from '../supervision/recoveryEpisode.ts'
import type { WriteIntentAction } from '../supervision/workEffects.ts'
import type { WorkRecord } from '../supervision/workRecord.ts'

/** The records of supervised work, by the names under which the routine store keeps them. */
export interface SupervisionRecords {
  work: WorkRecord
  episode: RecoveryEpisode
  incident: DependencyIncident
}
export type SupervisionKind = keyof SupervisionRecords

/** A change that is saved whole, and only while everything that the caller has read still holds. */
export interface SupervisionCommit {
  work?: WorkRecord
  episode?: RecoveryEpisode
  incident?: DependencyIncident
  /**
   * The revisions that the caller has read, by kind and id as in `work:…`; null for a record that
   * didn't exist. Each record that is written needs its own.
   */
  expectedRevisions: Record<`${SupervisionKind}:${string}`, number | null>
  /** The `queuedDemandFingerprint` of waiting runs, by their id. */
  expectedDemand?: Record<string, string>
  /** Puts a waiting run before others, or takes that back. */
  dispatchDemand?: { occurrenceId: string; demand: RoutineDispatch['demand'] | null }
  effectChange?: WriteIntentAction
  effectRollback?: EffectRollback
}
