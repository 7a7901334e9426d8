/*
 * Turns the state of a memory review into step receipts: when its targets are saved, between
 * turns, at its end and when it has failed. The four exported builders share `partialReceipt`,
 * which takes identity and times from the step and starts from the outcome 'partial';
 * `reviewReceipt` alone may raise that to 'completed'. Failures of reviewing and failures of
 * applying come in separate maps, and the helpers below decide which of them gives the summary,
 * the issue code and the problem.
 */
import type { MemoryDocument } from '../../../shared/memory/memoryDocument.ts'
import type {
  RoutineIssueCode,
  RoutineProblem,
  StepReceipt,
  TargetOutcome,
} from '../../../shared/records/routineProgress.ts'
import type { RoutineDefinition, RoutineId } from '../../../shared/records/routines.ts'
import { routineProblemForFailure } from '../../../shared/routines/routineProblem.ts'
import { issueCodeForProblem } from '../../../shared/routines/stepReceiptProblem.ts'
import { substituteReceipt } from '../../../shared/routines/stepReceipts.ts'
import type { AppliedReview } from './applyJudgments.ts'
import type { ReviewOutcome } from './MemoryReviewer.ts'

interface ReviewStep {
  routine: RoutineDefinition
  targets: MemoryDocument[]
  startedAt: string
  completedAt: string
}

/**
 * Keyed by document id, in the order of insertion, which decides whose problem is shown first.
 */
type Failures = Map<string, TargetOutcome>

/** Kept while the review runs: whatever stops it, the same documents are reviewed then. */
export function savedTargetsReceipt(step: ReviewStep): StepReceipt {
  const { routine, targets } = step
  // Written in advance as if the review had been cancelled, with all targets failed, so that an
  // interruption leaves a receipt that names the whole work.
  const problem = routineProblemForFailure(routine.id, 'cancelled', true)
  return partialReceipt(step, {
    summary: 'The review has saved its targets and has unfinished work.',
    counts: { targets: targets.length },
    failedTargetIds: idsOf(targets),
    issueCode: 'unknown',
    problem,
    retryable: targets.length > 0,
  })
}

/** Between two turns of a review. */
export function unfinishedReceipt(
  step: ReviewStep,
  { judgments, pendingTargetIds }: ReviewOutcome,
  failures: Failures,
): StepReceipt {
  // One problem stands for all here: that of the first failure. Without failures it is null, and
  // so is the issue code.
  const problem = [...failures.values()][0]?.problem ?? null
  return partialReceipt(step, {
    summary: 'Review progress saved; continuing remaining targets.',
    counts: {
      targets: step.targets.length,
      reviewed: judgments.length,
      reviewQueued: pendingTargetIds.length,
    },
    ...failedTargets(failures),
    issueCode: problem && issueCodeForProblem(problem),
    problem,
    retryable: failures.size > 0,
  })
}

interface Result {
  outcome: ReviewOutcome
  failures: Failures
  applied: AppliedReview
  reviewProofIds: string[]
  /** Reads of earlier turns. */
  earlierReads: number
  /** What a new look at recommendations has led to. */
  recheck: string | null
  providerId: string
}

export function reviewReceipt(step: ReviewStep, result: Result): StepReceipt {
  const { routine, targets } = step
  const { outcome, failures, applied, reviewProofIds, earlierReads, recheck } = result
  const { judgments, connectorReads, partialReason, issueCode } = outcome
  const { mutations, decisionIds, staleChanges } = applied
  // A document can fail both in review and in applying but counts once: a and b from the one with
  // b and c from the other make three ids.
  const failedIds = new Set([...failures.keys(), ...applied.failures.keys()])
  const problem = problemOf(routine.id, result)
  // The order of the spreads matters. The joined `failedTargetIds` replace those from
  // `failedTargets`, whose problems and times cover failures of the review alone, and the outcome
  // below replaces the 'partial' of `partialReceipt`. A budget that was reached makes the receipt
  // retryable even when no document has failed.
  return {
    ...partialReceipt(step, {
      ...failedTargets(failures),
      counts: {
        targets: targets.length,
        judgments: judgments.length,
        reviewFailures: outcome.failures.length,
        connectorReads: connectorReads + earlierReads,
        mutations: mutations.length,
        mutationFailures: applied.failures.size - staleChanges,
        staleChanges,
        decisions: decisionIds.length,
      },
      summary: recheck ?? partialReason ?? summaryOf(judgments.length, applied),
      outputRevisions: Object.fromEntries(targets.map(({ id, revision }) => [id, revision])),
      failedTargetIds: [...failedIds],
      completedTargetIds: judgments
        .map(({ targetDocumentId }) => targetDocumentId)
        .filter((id) => !failedIds.has(id)),
      issueCode: issueOf(applied) ?? (problem && issueCodeForProblem(problem)),
      problem,
      retryable: failedIds.size > 0 || issueCode === 'budget-reached',
    }),
    outcome: failedIds.size || partialReason ? 'partial' : 'completed',
    actionReceiptIds: mutations.map(({ mutationId }) => mutationId),
    mutations,
    decisionIds,
    reviewProofIds,
  }
}

/** When the review itself has failed. What it had changed before is told all the same. */
export function failedReceipt(
  step: ReviewStep,
  problem: RoutineProblem,
  { mutations, decisionIds }: AppliedReview,
): StepReceipt {
  // No judgment counts here and all targets are named as failed, yet mutations and decisions made
  // before the failure are still listed, so that the record of changes stays whole.
  const { targets } = step
  return partialReceipt(step, {
    summary: problem.summary,
    counts: {
      targets: targets.length,
      judgments: 0,
      connectorReads: 0,
      mutations: mutations.length,
      decisions: decisionIds.length,
    },
    outputRevisions: Object.fromEntries(targets.map(({ id, revision }) => [id, revision])),
    failedTargetIds: idsOf(targets),
    actionReceiptIds: mutations.map(({ mutationId }) => mutationId),
    mutations,
    decisionIds,
    issueCode: issueCodeForProblem(problem),
    problem,
    retryable: true,
  })
}

function partialReceipt(
  { routine, startedAt, completedAt }: ReviewStep,
  fields: Pick<StepReceipt, 'summary'> & Partial<StepReceipt>,
) {
  const { id: stepId, title } = routine
  // The given fields come last and so win over the defaults above them.
  return substituteReceipt({
    stepId,
    title,
    startedAt,
    completedAt,
    outcome: 'partial',
    ...fields,
  })
}

function failedTargets(failures: Failures) {
  // An outcome without a problem is left out here but keeps its place among the failed ids and the
  // times.
  const problems = [...failures].flatMap(([id, { problem }]) => (problem ? [[id, problem]] : []))
  const times = [...failures].map(([id, { observedAt }]) => [id, observedAt])
  return {
    failedTargetIds: [...failures.keys()],
    ...(failures.size && {
      targetProblems: Object.fromEntries(problems),
      targetObservedAt: Object.fromEntries(times),
    }),
  }
}

function summaryOf(judged: number, { mutations, decisionIds, failures }: AppliedReview) {
  const parts = [
    `${judged.toLocaleString()} bounded judgments completed`,
    `${mutations.length.toLocaleString()} reversible changes applied`,
    `${decisionIds.length.toLocaleString()} require a decision`,
  ]
  // With 2 judgments, 1 mutation, no decisions and 1 failure, the text ends in "0 require a
  // decision; 1 change needs retry using the current records."
  const { size } = failures
  if (size) {
    const changes = size === 1 ? 'change needs' : 'changes need'
    parts.push(`${size.toLocaleString()} ${changes} retry using the current records`)
  }
  return `${parts.join('; ')}.`
}

/**
 * Sources count as changed when that explains all failures: 3 failures with 3 stale give
 * 'review-sources-changed', 3 with 2 stale give 'operation-failed'.
 */
function issueOf({ failures, staleChanges }: AppliedReview): RoutineIssueCode | null {
  if (!failures.size) return null
  return failures.size === staleChanges ? 'review-sources-changed' : 'operation-failed'
}

function problemOf(routineId: RoutineId, { applied, failures, outcome, providerId }: Result) {
  const changes = [...applied.failures.values()]
  // Of a document that has only changed meanwhile, the user need not hear first.
  const change = changes.find(({ code }) => code !== 'incomplete-coverage') ?? changes[0]
  // Problems from applying go before those from reviewing, and the issue code of the outcome is
  // used when neither map has an entry.
  const [failure] = failures.values()
  if (change ?? failure) return change ?? failure!.problem
  const { issueCode } = outcome
  return issueCode ? routineProblemForFailure(routineId, issueCode, true, providerId) : null
}

function idsOf(targets: MemoryDocument[]) {
  return targets.map(({ id }) => id)
}
