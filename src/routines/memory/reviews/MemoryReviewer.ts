import type { StageBudget } from '../../../runtime/stages/stageBudgets.ts'
import type { MemoryDocument } from '../../../shared/memory/memoryDocument.ts'
import type { MemoryReviewBatch } from '../../../shared/records/memoryReviews.ts'
import type { RecoveryStrategy } from '../../../shared/records/routineOccurrence.ts'
import type { RoutineId } from '../../../shared/records/routines.ts'
import type { RunProfile } from '../../../shared/records/runProfiles.ts'
import type { SavedStages } from '../../../supervision/turn/SavedStages.ts'
import type { ReviewedJudgment } from './ReviewDecisions.ts'

export type MemoryReviewId = Extract<RoutineId, 'memory-reconcile-weekly' | 'memory-review-monthly'>

/** Has the AI judge documents of the memory. It changes nothing. */
export interface MemoryReviewer {
  /** Fails when the AI has judged none. */
  review(request: ReviewRequest): Promise<ReviewOutcome>
}

export interface ReviewRequest extends StageBudget {
  routineId: MemoryReviewId
  profile: RunProfile
  documents: MemoryDocument[]
  /** Those of the documents that earlier turns have failed to judge. */
  settledTargetIds: string[]
  mostConnectorReads: number
  /** Without it, as many documents as the AI can judge at a time. */
  mostAtATime?: number
  recoveryStrategy?: RecoveryStrategy
  signal: AbortSignal
  /** Fails when the turn has ended. */
  assertCurrent(): void
  /** To be asked between two questions to the AI. */
  yieldRequested(): Promise<boolean>
  /** What earlier turns have found out about asking the AI. */
  stages: Pick<SavedStages, 'read' | 'write'>
  /** Judgments of earlier turns, which nobody is asked for again. */
  saved: {
    load(): Promise<MemoryReviewBatch[]>
    saveBatch(batch: MemoryReviewBatch): Promise<void>
    /** Names all that must be the same for them to count. */
    contextHash: string
    /** Identity of all documents of the memory. */
    snapshotHash: string
  }
}

export interface ReviewOutcome {
  /** In the order of the documents. */
  judgments: ReviewedJudgment[]
  failures: ReviewFailure[]
  /** Documents that a later turn has to judge. */
  pendingTargetIds: string[]
  connectorReads: number
  effectiveProfile: RunProfile
  fallbackReason: string | null
  /** Why documents have failed: for programs, and for the user. */
  issueCode: string | null
  partialReason: string | null
}

export interface ReviewFailure {
  targetId: string
  code: string
  observedAt: string
  retryNotBefore?: string
}
