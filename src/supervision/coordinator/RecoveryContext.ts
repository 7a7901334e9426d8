import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import type { EffectReconciler } from '../EffectReconciler.ts'
import type { AccessInspector } from '../recovery/AccessInspector.ts'
import type { RecoverySession } from '../recovery/escalations.ts'
import type { RecoveryBooks } from '../recovery/RecoveryBooks.ts'
import type { RoutineWorkRegistry } from '../turn/RoutineWorkRegistry.ts'
import type { SourcePreparation } from '../turn/SourcePreparation.ts'
import type { Waits } from './Waits.ts'

/** What the coordinator's decisions rest on. */
export interface RecoveryContext extends RecoveryBooks, RecoverySession {
  clock: SystemClock
  registry: Pick<RoutineWorkRegistry, 'admit' | 'reconcileCompletedRoots'>
  /** Finds out, without doing a work, whether what it has failed on can be used again. */
  probe(work: WorkRecord, signal: AbortSignal): Promise<boolean>
  access: AccessInspector
  /** Without it, each run looks for the accounts that it reads, however often that fails. */
  sources?: Pick<SourcePreparation, 'needsDiscovery'>
  /** Without it, nothing that may have changed the memory is tried again. */
  effects?: EffectReconciler
  /** Whether the user has paused a routine, so that nothing of it is recovered. */
  isPaused?(routineId: RoutineId): Promise<boolean>
  /** Tells the user that a run needs attention. */
  notify(occurrenceId: string): void
  buildVersion: string
  waits: Waits
}
