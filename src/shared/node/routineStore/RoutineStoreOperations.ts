import type { MemoryReviewBatch } from '../../records/memoryReviews.ts'
import type { RoutineOccurrence } from '../../records/routineOccurrence.ts'
import type {
  RoutineHistoryClearResult,
  RoutineHistoryPage,
  RoutineHistoryQuery,
  RoutineIssue,
  RoutineTrackingResetResult,
} from '../../records/routineOverview.ts'
import type { CheckpointProofReference } from '../../records/routineProgress.ts'
import type { IssueDismissal } from '../../records/routineStorage.ts'
import type { RoutinePreference, RoutinePreferenceChange } from '../../records/routines.ts'
import type { RuntimeAdmissionBinding } from '../../records/runProfiles.ts'
import type { ActiveMaintenanceAdmission } from '../../routines/activeMaintenance.ts'
import type { CheckpointProof } from '../supervision/checkpointProofs.ts'
import type { DependencyIncident } from '../supervision/dependencyIncident.ts'
import type {
  EffectPageQuery,
  EffectRollback,
  EffectRollbackQuery,
  RollbackPageQuery,
} from '../supervision/effectRecovery.ts'
import type { RecoveryEpisode } from '../supervision/recoveryEpisode.ts'
import type { ReviewProof, ReviewProofRequest } from '../supervision/reviewProofs.ts'
import type {
  ExecutionOwner,
  StageSnapshot,
  StageSnapshotKey,
} from '../supervision/stageSnapshots.ts'
import type { EffectIntent } from '../supervision/workEffects.ts'
import type { WorkRecord } from '../supervision/workRecord.ts'
import type { CaptureBatchRequest } from './captureBatchRequest.ts'
import type { DispatchInterruption } from './dispatchInterruption.ts'
import type { IssueSettlement } from './issueSettlement.ts'
import type { OperatingMetricSample, ReliabilityQuery } from './operatingMetrics.ts'
import type { ReliabilityReport } from './reliabilityReport.ts'
import type { SupervisionCommit, SupervisionKind, SupervisionRecords } from './supervisionCommit.ts'

/** A part of a longer list; `next` goes into the next query as `after`. */
export interface RecordPage<Item> {
  records: Item[]
  next: number | null
}

/** What proves that the work of a recovery was done, by whichever run. */
export interface CompletionEvidence {
  revision: string
  completedAt: string
}

/** All that the routine store does, each in one step that happens whole or not at all. */
export interface RoutineStoreOperations {
  /** Rises with every change that readers should see. */
  revision(): number
  /** Rises when the workspace is restored: runs from before can't be saved any more. */
  generation(workspaceId: string): number

  preferences(workspaceId: string): RoutinePreference[]
  preferencesInitialized(workspaceId: string): boolean
  initializePreferences(workspaceId: string, preferences: RoutinePreference[]): void
  changePreference(change: RoutinePreferenceChange): {
    previous: RoutinePreference | null
    current: RoutinePreference
  }

  occurrence(occurrenceId: string): RoutineOccurrence | null
  recordOccurrence(occurrence: RoutineOccurrence): void
  /** Saves an automatic run for new evidence; answers false when the settings forbid it by now. */
  admitEvidence(occurrence: RoutineOccurrence): boolean
  activeOccurrences(workspaceId: string): RoutineOccurrence[]
  /** The newest finished run of each routine. */
  latestResults(order?: 'result' | 'scheduled'): RoutineOccurrence[]
  history(workspaceId: string, query: Partial<RoutineHistoryQuery>): RoutineHistoryPage
  /** As `history`, with the runs that the user has cleared. */
  query(query: Partial<RoutineHistoryQuery>): RoutineHistoryPage
  clearHistory(workspaceId: string): RoutineHistoryClearResult
  trackingResetAt(workspaceId: string): string | null
  resetTracking(
    workspaceId: string,
    resetAt: string,
    keptOccurrenceIds: string[],
  ): RoutineTrackingResetResult
  /** Lets failures rest that lie more than a month ahead, since the clock was wrong. */
  forgetFailuresAhead(workspaceId: string, now: string): void
  /** The clock was set back: what has ended after `now` is due again at its time. */
  forgetResultsAhead(workspaceId: string, now: string): void
  /** Records that a turn has stopped; answers null when the run has gone on or ended since. */
  interruptDispatch(interruption: DispatchInterruption): RoutineOccurrence | null

  maintenanceEligibleAt(workspaceId: string): string | null
  /** Starts the one maintenance run per half hour that needn't wait for an idle computer. */
  admitActiveMaintenance(admission: ActiveMaintenanceAdmission): RoutineOccurrence | null
  readCursor(workspaceId: string, key: string): number
  writeCursor(workspaceId: string, key: string, value: number): void

  issues(workspaceId: string): RoutineIssue[]
  dismissIssue(workspaceId: string, dismissal: IssueDismissal): void
  settleTargets(settlements: IssueSettlement[]): void

  /** Creates the works of a run, or takes them over for its next turn. */
  admitWork(occurrence: RoutineOccurrence, works: WorkRecord[]): void
  /** Binds a run and its works to the AI account that was found for them. */
  bindRuntimeAdmission(binding: RuntimeAdmissionBinding): RoutineOccurrence
  linkWork(workspaceId: string, occurrenceId: string, workIds: string[]): void
  workForOccurrence(workspaceId: string, occurrenceId: string): WorkRecord[]
  pendingWork(workspaceId: string, state?: 'reconcile'): WorkRecord[]
  completionEvidenceBatch(workIds: string[]): {
    revision: number
    entries: { workId: string; evidence: CompletionEvidence | null }[]
  }

  readSupervision<Kind extends SupervisionKind>(
    kind: Kind,
    id: string,
  ): SupervisionRecords[Kind] | null
  activeDependencyEpisodes(workspaceId: string, dependencyKey: string): RecoveryEpisode[]
  /** The episode that tells of the dependency's latest failure. */
  dependencyEvidence(workspaceId: string, dependencyKey: string): RecoveryEpisode | null
  queuedIncidents(workspaceId: string): DependencyIncident[]
  activeRuntimeAccounts(workspaceId: string, providerId: string, connectionId: string): string[]
  /** Answers false when something that the caller has read has changed since. */
  commitSupervision(commit: SupervisionCommit): boolean

  effectPage(query: EffectPageQuery): RecordPage<EffectIntent>
  /** The latest attempt to take one effect back. */
  effectRollback(query: EffectRollbackQuery): EffectRollback | null
  effectRollbackPage(
    query: RollbackPageQuery,
  ): RecordPage<{ ordinal: number; value: EffectRollback }>

  saveReceiptProof(proof: CheckpointProof, workRevision: number): CheckpointProofReference
  readReceiptProof(id: string): CheckpointProof
  checkpointCaptureBatch(request: CaptureBatchRequest): RoutineOccurrence
  readStageSnapshot(request: StageSnapshotKey): string | null
  writeStageSnapshot(request: StageSnapshot): void
  removeStageSnapshot(request: StageSnapshotKey): void
  loadReviewCheckpoints(request: { owner: ExecutionOwner }): MemoryReviewBatch[]
  saveReviewCheckpoint(request: ReviewProofRequest): void
  saveReviewProof(request: ReviewProofRequest): string
  readReviewProof(id: string): ReviewProof

  reliability(query: ReliabilityQuery): ReliabilityReport
  recordOperatingMetrics(samples: OperatingMetricSample[]): void

  /** Deletes what ended before the boundary and is needed by nothing; answers how many runs. */
  prune(boundary: string): number
  snapshot(path: string): Promise<void>
  restore(path: string, workspaceId?: string): void
}

type Asked<Operations> = {
  [Name in keyof Operations]: Operations[Name] extends (...args: infer Args) => infer Answer
    ? (...args: Args) => Promise<Awaited<Answer>>
    : never
}

/** The same for whoever asks the store from another process. */
export interface RoutineStore extends Asked<Omit<RoutineStoreOperations, 'readSupervision'>> {
  readSupervision<Kind extends SupervisionKind>(
    kind: Kind,
    id: string,
  ): Promise<SupervisionRecords[Kind] | null>
}
