import type { StageBudget } from '../../runtime/stages/stageBudgets.ts'
import type { HealthMaintenanceResult } from '../../shared/records/memoryHealth.ts'
import type { RecoveryStrategy } from '../../shared/records/routineOccurrence.ts'
import type { WorkProgress } from '../../shared/records/routineProgress.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { SavedStages } from '../../supervision/turn/SavedStages.ts'

/** Tidies the memory by itself: certain repairs first, then what the AI has to judge. */
export interface MemoryMaintenance {
  /** Works until a limit is reached. Failed repairs and judgments are told in the answer. */
  maintain(request: MaintenanceRequest): Promise<HealthMaintenanceResult>
}

export interface MaintenanceRequest extends StageBudget {
  /** A report of the same memory need not be made anew when it is at most so old. */
  reuseWithinHours: number
  /** Without one, as many as a pass may repair. */
  repairLimit?: number
  candidateLimit: number
  /** Only these findings are judged. */
  candidateFingerprints?: string[]
  skipRepairs?: boolean
  signal: AbortSignal
  /** Keeps judgments for a later turn. */
  stages: Pick<SavedStages, 'read' | 'write'>
  recoveryStrategy?: RecoveryStrategy
  /** To be asked between two pieces of work. */
  yieldRequested(): Promise<boolean>
  onProgress(totals: MaintenanceTotals): void
  runProfile?: RunProfile
  admittedProfile?: RunProfile
}

/** What the pass has done so far. */
export type MaintenanceTotals = NonNullable<WorkProgress['healthResolution']>
