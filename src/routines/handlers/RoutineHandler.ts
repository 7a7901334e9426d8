import type { StageBudget } from '../../runtime/stages/stageBudgets.ts'
import type { RecoveryStrategy } from '../../shared/records/routineOccurrence.ts'
import type {
  RoutineContinuation,
  RoutineHistoryRange,
  RoutineProblem,
  RoutineProgress,
  RoutineSetupJob,
  StepReceipt,
} from '../../shared/records/routineProgress.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { RoutineTurnJournal } from '../../supervision/turn/RoutineTurnJournal.ts'
import type { SourceAccessGate } from '../../supervision/turn/SourceAccessGate.ts'
import type { SourceTargets } from '../../supervision/turn/sourcesToRead.ts'

/** Does the work of one kind of routine. */
export interface RoutineHandler {
  /**
   * Does one turn. Whatever goes wrong in its own work is a result; what it doesn't know is thrown. It
   * must not catch the abort of its signal, nor `RoutineProviderRequired`.
   */
  run(request: RoutineHandlerRequest): Promise<RoutineHandlerResult>
}

export interface RoutineHandlerRequest {
  occurrenceId: string
  routineId: RoutineId
  execution: RoutineExecutionContext
  setup: RoutineSetupJob | null
  /** What the turn before has left to do. */
  continuation?: RoutineContinuation
  runProfile: RunProfile
  /** Empty: the routine's whole scope. */
  targetIds: string[]
  historyRange: RoutineHistoryRange | null
  /** Build the result anew instead of from saved results. */
  rebuild: boolean
  signal: AbortSignal
  onProgress(report: ProgressReport): void
}

/** How far a turn has come. Texts that are too long for the window are cut. */
export type ProgressReport = Omit<RoutineProgress, 'checkpointAt'>

/** What a turn may do, and what earlier turns have saved for it. */
export interface RoutineExecutionContext extends StageBudget {
  /** How a supervised retry differs from what has failed. */
  recoveryStrategy?: RecoveryStrategy
  /** To be asked before a source is read: it may already be known to fail. */
  dependencies: ReturnType<SourceAccessGate['forOccurrence']>
  /** The turn only finishes saved work: it may not reach the AI provider. */
  localOnly: boolean
  /** Identity of all that the run collects from its sources. */
  sourceOperation: string
  /** To be asked before results are saved: another turn may have taken over. */
  commitGuard: Pick<RoutineTurnJournal, 'assertCurrent' | 'placementOwner' | 'mayResumePlacement'>
  stages: RoutineTurnJournal['stages']
  acquisitionStages: RoutineTurnJournal['acquisitionStages']
  acquisitionScopes: RoutineTurnJournal['acquisitionScopes']
  sourceTargets: SourceTargets
  sourceDiscoveryTargets: Awaited<ReturnType<RoutineTurnJournal['sourceDiscoveryTargets']>>
  publication: RoutineTurnJournal['publication']
}

type Evidence =
  | 'outputReferences'
  | 'outputRevisions'
  | 'captureReceipt'
  | 'priorProof'
  | 'sourceObservations'
  | 'targetProblems'
  | 'targetObservedAt'

/** What a turn has done. It becomes the receipt of the run's step, unless the turn has yielded. */
export interface RoutineHandlerResult
  extends Pick<
    StepReceipt,
    'summary' | 'counts' | 'completedTargetIds' | 'failedTargetIds' | Evidence
  > {
  /** `blocked`: something outside must change first. `yielded`: the work goes on in the next turn. */
  outcome: 'completed' | 'partial' | 'blocked' | 'failed' | 'yielded'
  /** For the next turn. Only a turn without a problem can yield. */
  continuation?: RoutineContinuation
  problem?: RoutineProblem | null
  /** The AI that was really used, and why it isn't the chosen one. */
  effectiveProfile?: RunProfile | null
  fallbackReason?: string | null
}
