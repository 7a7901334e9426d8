import type {
  MaintenanceDecision,
  MaintenanceDecisionPage,
  MaintenanceDecisionQuery,
} from '../../../shared/records/maintenanceDecisions.ts'
import type { MemoryReviewJudgment } from '../../../shared/records/memoryReviews.ts'
import type { RoutineOccurrence } from '../../../shared/records/routineOccurrence.ts'

/** Keeps what a review recommends but may not change by itself, until the user decides. */
export interface ReviewDecisions {
  /** At most 100. Answers the ids of those kept: none that equals one which the user has already. */
  recordBatch(decisions: MaintenanceDecision[]): Promise<string[]>
  get(decisionId: string): Promise<MaintenanceDecision>
  query(request: MaintenanceDecisionQuery): Promise<MaintenanceDecisionPage>
  /** Asks the user again where what a decision rested on has changed since. */
  reopenChanged(current: CurrentEvidence): Promise<number>
  /** Keeps proposals in place of rechecked decisions that are still as expected. */
  recordRefreshProposals(
    expected: MaintenanceDecision[],
    proposals: MaintenanceDecision[],
  ): Promise<string[]>
  /** Ends a recheck of decisions; tells why when one has to stay as it is. */
  settleRecheck(run: RoutineOccurrence, judgments: ReviewedJudgment[]): Promise<string | null>
}

export interface CurrentEvidence {
  /** By the fingerprint of a finding: the revisions on which it rests now. */
  currentEvidence: Map<string, string[]>
  /** By the id of a rule. */
  currentRuleVersions: Map<string, number>
  now: string
}

export interface ReviewedJudgment extends MemoryReviewJudgment {
  /** The documents that the judgment touches, as they were reviewed. */
  readExpectations: { documentId: string; path: string; revision: string }[]
}
