import type { DesktopNetwork, SystemActivity } from '../../platform/Desktop.ts'
import type { CapacityLease } from '../../runtime/registry/AiCapacityArbiter.ts'
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { WorkspacePolicy } from '../../shared/records/actionPolicy.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineRequest } from '../../shared/records/routineOverview.ts'
import type { LocalContinuationHint, RoutineId } from '../../shared/records/routines.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import type { AdaptiveDemandPlanner } from '../demand/AdaptiveDemandPlanner.ts'
import type { OperatingMetricsRecorder } from '../metrics/OperatingMetricsRecorder.ts'
import type { RoutineExecution } from '../RoutineExecution.ts'
import type { RoutineRecovery } from '../RoutineRecovery.ts'
import type { IssueReader } from '../store/IssueReader.ts'
import type { RoutineStorageGate } from '../store/RoutineStorageGate.ts'

export type RoutinePolicy = Pick<WorkspacePolicy, 'version' | 'globalPaused' | 'memoryMaintenance'>

/** Most of it is asked within a pass, and so must not wait for a request to the scheduler. */
export interface SchedulerNeeds {
  workspaceId: string
  clock: SystemClock
  timeZone(): string
  store: RoutineStore
  issues: Pick<IssueReader, 'listForRecovery'>
  /** Whether routines may run on the store. */
  storage: Pick<RoutineStorageGate, 'ensure' | 'require'>
  execution: RoutineExecution
  recovery: RoutineRecovery
  activity: SystemActivity
  network: DesktopNetwork
  policy(): Promise<RoutinePolicy>
  /**
   * Gets a place among the AI runs; null when there is none now. `onWanted` says that the user needs
   * it back; a run that the user has asked for keeps it.
   */
  admit(run: RoutineOccurrence, onWanted?: () => void): Promise<CapacityLease | null>
  /** The profile for a run that starts later; without one, that of background work. */
  captureProfile(profile: RunProfile | null): Promise<RunProfile>
  /** Whether the routine's scheduled runs have what they need. Otherwise they have. */
  isReady?(routineId: RoutineId, profile: RunProfile | null): Promise<boolean>
  /** Whether the routine may run for the first time now. Otherwise it waits for its schedule. */
  isReadyForFirstRun?(routineId: RoutineId, profile: RunProfile | null): Promise<boolean>

  setup?: SetupWork
  metrics?: Pick<OperatingMetricsRecorder, 'reset' | 'observe' | 'dispatch'>
  /** Names what has come in since a routine last ran, for those that also run then. */
  pendingEvidence?(routineId: EvidenceRoutineId): Promise<string | null>
  recommendations?: RecommendationChecks
  /** Finds out what is needed before it is due. */
  demand?: Pick<AdaptiveDemandPlanner, 'request' | 'resetActivity' | 'impacts' | 'plan' | 'current'>
  savedWork?: {
    /** The AI results from which the next turn of a run can finish without the AI provider. */
    inspect(run: RoutineOccurrence): Promise<LocalContinuationHint | null>
  }
}

/** What getting to know the user means for routines. */
export interface SetupWork {
  /** Whether the user has come so far that routines may read mail, calendars and tasks by themselves. */
  allowsRoutines(): boolean
  /** Whether they may begin with that at once, without waiting for their schedule. */
  allowsFirstRuns(): boolean
  /** Its first part comes before everything that runs by itself. */
  isPreparing(): boolean
  isPaused(journeyId: string): boolean
  /** Whether a run of the setup has to wait for another one. */
  defers(run: RoutineOccurrence): boolean
  /** Takes up what a run has found. */
  settleBatch(run: RoutineOccurrence): Promise<void>
}

export type EvidenceRoutineId = 'memory-tidy-daily' | 'task-capture' | 'working-picture'

/** Keeps the recommendations of memory reviews in step with the memory. */
export interface RecommendationChecks {
  /** Asks for the runs that check outdated recommendations again. */
  reconcile(admit: (request: RoutineRequest) => Promise<RoutineOccurrence>): Promise<void>
  /** The run with what is left of it to check; null when nothing is. */
  current(run: RoutineOccurrence): Promise<RoutineOccurrence | null>
}
