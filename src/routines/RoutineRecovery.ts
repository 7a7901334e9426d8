import type { RecoveryStrategy, RoutineOccurrence } from '../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../shared/records/routineOverview.ts'
import type { DependencyWait } from '../shared/records/routineProgress.ts'
import type { SourceDeferral } from '../shared/records/sources.ts'
import type { DemandImpact } from './DemandImpact.ts'

/** A retry that recovery asks for. */
export interface SupervisedRetryPlan {
  /** The run whose failure is made good. */
  sourceOccurrenceId: string
  workIds: string[]
  /** Empty: the whole step. */
  targetIds: string[]
  scheduledFor: string
  strategy: RecoveryStrategy
  /** Names the retry, so that the same plan made again finds it. */
  identity: string
}

/** What may have become usable again, since the user changed an account or its permissions. */
export interface AuthorizationChange {
  providerId: string
  accountKey?: string
  resource?: SourceDeferral['resource']
}

export interface PlanRequest {
  /** Asked before each target. */
  keepGoing(): Promise<boolean>
  /** The user has pressed Retry, perhaps after a sign-in of which Tavrin has not heard. */
  isForUser?: boolean
}

/**
 * Decides how failed work of routines is made good; the scheduler queues and starts the retries. A
 * failure concerns only the notice or run at hand, unless it says that the store can't save.
 */
export interface RoutineRecovery {
  /** Whether recovery would decide everything as before, as long as nobody saves anything. */
  isResting(): boolean
  /** What a waiting run depends on and has to wait for, since it fails at the moment. */
  beforeDispatch(occurrence: RoutineOccurrence): Promise<DependencyWait | null>
  /**
   * Checks what a run waits for, when a check is due, with whichever work found the failure: its
   * routine may be paused while others wait. Answers whether it checked.
   */
  checkDependency(workspaceId: string, wait: DependencyWait): Promise<boolean>

  /** The retries that an open notice needs. */
  plan(
    issue: RoutineIssue,
    occurrence: RoutineOccurrence,
    request: PlanRequest,
  ): Promise<SupervisedRetryPlan[]>
  /** Saves a planned retry together with the work that it takes over. */
  admitRetry(retry: RoutineOccurrence): Promise<void>
  /** A retry that is due, limited to the works that may go on now; null when none may. */
  authorize(retry: RoutineOccurrence, issue: RoutineIssue): Promise<RoutineOccurrence | null>
  /** Claims the works of a retry for the turn that begins now; false when they are not free. */
  start(retry: RoutineOccurrence): Promise<boolean>
  /** Gives the works of a skipped retry back, so that they are planned again. */
  releaseSkippedAdmission(retry: RoutineOccurrence): Promise<boolean>

  /** Settles what ended runs have left. Called in every pass. */
  reconcile(workspaceId: string): Promise<void>
  authorizationChanged(workspaceId: string, change: AuthorizationChange): Promise<void>
  /** Access that was missing is looked for once more: who asks for a run may have given it back elsewhere. */
  lookAgain(workspaceId: string, change: AuthorizationChange): Promise<void>
  /** Told in each pass of all results that somebody needs by a time. */
  updateDemand(workspaceId: string, impacts: DemandImpact[]): Promise<void>
}
