/*
 * Turns the result of a health check into the receipt that the run keeps, and adds the numbers of
 * earlier turns to a new result. Both sides meet in the counts: `countsOf` writes them, and
 * `withEarlierTurns` reads them back from the last receipt in the next turn. A count renamed on
 * one side only would silently start again at zero. The sums have to be made first, as outcome,
 * summary and issue code are all drawn from the result that is passed in.
 */
import type {
  AdjudicationFailureCode,
  HealthMaintenanceResult,
} from '../../shared/records/memoryHealth.ts'
import type { RoutineIssueCode, StepReceipt } from '../../shared/records/routineProgress.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import { routineProblemForFailure } from '../../shared/routines/routineProblem.ts'
import { substituteReceipt } from '../../shared/routines/stepReceipts.ts'

/**
 * The picked fields go into the receipt as they are; the other two serve only to make its
 * problems.
 */
interface Step extends Pick<StepReceipt, 'stepId' | 'title' | 'startedAt' | 'completedAt'> {
  routineId: RoutineId
  /** The AI provider that has judged. */
  providerId: string
}

/** What one check of the memory's health has found and done. */
export function healthReceipt(
  result: HealthMaintenanceResult,
  { routineId, providerId, ...step }: Step,
): StepReceipt {
  const { report, repairFailed, adjudicationFailed, adjudicationFailureCode } = result
  // A code without an entry in `evidenceIssues` is passed on unchanged, while 'stale-evidence'
  // becomes 'review-evidence-invalid'.
  const problemFor = (code: AdjudicationFailureCode) =>
    routineProblemForFailure(routineId, evidenceIssues[code] ?? code, true, providerId)
  // Pairs of fingerprint and problem, made into an object below. Should a fingerprint come twice,
  // the later failure stays; an empty list leaves the field out.
  const targetProblems = result.adjudicationFailures?.map((failure) => {
    const { findingFingerprint, code, retryNotBefore } = failure
    return [findingFingerprint, { ...problemFor(code), ...(retryNotBefore && { retryNotBefore }) }]
  })
  // One failed repair or judgment makes the step partial. When a repair has failed, `problem`
  // stays null even if a judgment failed too, and the issue code names the repair. Only failed
  // judgments make the step retryable.
  return substituteReceipt({
    ...step,
    outcome: repairFailed || adjudicationFailed ? 'partial' : 'completed',
    summary: summaryOf(result),
    repairReceiptIds: result.repairReceiptIds,
    outputReferences: [report.runId, report.sourceSnapshotHash],
    counts: {
      ...countsOf(result),
      // A retry of the tidy's own step checks the memory's health, too: its results are verified so.
      ...(step.stepId === 'memory-tidy-daily' && { healthCheckpoint: 1 }),
    },
    failedTargetIds: result.failedAdjudicationFingerprints,
    completedTargetIds: result.completedAdjudicationFingerprints ?? [],
    ...(targetProblems?.length && { targetProblems: Object.fromEntries(targetProblems) }),
    issueCode: issueCodeOf(result),
    problem: adjudicationFailureCode && !repairFailed ? problemFor(adjudicationFailureCode) : null,
    retryable: adjudicationFailed > 0,
  })
}

/** The result with the numbers of the turns before. */
export function withEarlierTurns(
  result: HealthMaintenanceResult,
  earlier: StepReceipt['counts'],
): HealthMaintenanceResult {
  // Only work done is summed, and a blocked repair stays blocked. What is still open, such as
  // `remainingCandidates`, comes from the latest turn: 1 repaired before and 1 now make 2, but 5
  // left before and 3 now remain 3.
  const { repaired = 0, highImpactRepaired = 0, repairFailed = 0 } = earlier
  const { repairBlocked = 0, adjudicated = 0, judgedHarmless = 0 } = earlier
  return {
    ...result,
    repaired: result.repaired + repaired,
    highImpactRepaired: result.highImpactRepaired + highImpactRepaired,
    repairFailed: result.repairFailed + repairFailed,
    repairBlocked: result.repairBlocked || repairBlocked > 0,
    adjudicated: result.adjudicated + adjudicated,
    judgedHarmless: (result.judgedHarmless ?? 0) + judgedHarmless,
  }
}

/**
 * Counts hold numbers, so flags become 0 or 1; `maintainMemory` compares `repairBlocked` with
 * exactly 1. A null in `repairFailuresRemaining` is left out instead of being written as 0.
 */
function countsOf(result: HealthMaintenanceResult): StepReceipt['counts'] {
  const { certain, candidate, coverage } = result.report.counts
  const { repaired, highImpactRepaired, repairFailed, repairFailuresRemaining } = result
  const { adjudicated, adjudicationFailed, remainingCandidates } = result
  return {
    certain,
    candidate,
    coverage,
    repaired,
    highImpactRepaired,
    repairFailed,
    adjudicated,
    adjudicationFailed,
    remainingCandidates,
    ...(repairFailuresRemaining !== null && { repairFailuresRemaining }),
    judgedHarmless: result.judgedHarmless ?? 0,
    needsReview: result.needsReview ?? 0,
    repairBlocked: Number(result.repairBlocked ?? false),
    moreRepairs: Number(result.moreRepairs ?? false),
    yielded: Number(result.yielded ?? false),
    deferred: Number(result.deferred ?? false),
  }
}

function summaryOf(result: HealthMaintenanceResult) {
  // The findings are those of the latest report, but repaired and harmless are sums over the
  // turns, so more can be repaired than found.
  const { report, repaired, judgedHarmless = 0, needsReview = 0, remainingCandidates } = result
  const { certain, candidate, coverage } = report.counts
  return [
    `Found ${certain} certain, ${candidate} candidate, and ${coverage} coverage findings.`,
    `Repaired ${repaired}; judged harmless ${judgedHarmless}; ${needsReview} unresolved; ${remainingCandidates} await AI review.`,
  ].join(' ')
}

/**
 * A failed repair comes before a failed judgment. A judgment that failed without a code counts as
 * invalid output, and a code that is neither this nor in `evidenceIssues` as an unavailable
 * runtime.
 */
function issueCodeOf(result: HealthMaintenanceResult): RoutineIssueCode | null {
  if (result.repairFailed) return 'repair-failed'
  if (!result.adjudicationFailed) return null
  const code = result.adjudicationFailureCode
  if (!code || code === 'invalid-structured-output') return 'review-output-invalid'
  return evidenceIssues[code] ?? 'runtime-unavailable'
}

/** Failures that lie in what the AI has answered, not in reaching it. */
const evidenceIssues: Partial<Record<AdjudicationFailureCode, RoutineIssueCode>> = {
  'unverifiable-evidence': 'review-evidence-invalid',
  'stale-evidence': 'review-evidence-invalid',
  'unsafe-operation': 'review-operation-unsafe',
}
