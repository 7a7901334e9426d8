/*
 * Turns the judgments of a review into changes of the memory or into decisions for the user.
 * Judgments are taken one by one in their order: those without operations are skipped, safe ones
 * are applied at once, and the rest are gathered and proposed together at the end. The applied
 * record is shared with the caller and grows on the way; it also supplies the revisions that this
 * review has itself produced, so later judgments are not refused because of them.
 */
import { maintenanceDecisionRevision } from '../../../health/maintenance/decisionIdentity.ts'
import { diagnostics } from '../../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError, SupportingMemoryChangedError } from '../../../shared/errors/ProductError.ts'
import { declaresTask } from '../../../shared/memory/documentRoles.ts'
import type { MemoryDocument, MemoryMutation } from '../../../shared/memory/memoryDocument.ts'
import type {
  MaintenanceDecision,
  ProposedOperation,
} from '../../../shared/records/maintenanceDecisions.ts'
import type { ReadExpectation } from '../../../shared/records/memoryChanges.ts'
import type { RoutineProblem } from '../../../shared/records/routineProgress.ts'
import type { RoutineDefinition } from '../../../shared/records/routines.ts'
import {
  routineProblem,
  routineProblemForFailure,
} from '../../../shared/routines/routineProblem.ts'
import type { OngoingRun } from '../../executor/OngoingRun.ts'
import { buildDecision } from './buildDecision.ts'
import type { ReviewChanges } from './ReviewChanges.ts'
import type { ReviewDecisions, ReviewedJudgment } from './ReviewDecisions.ts'

/** Makes all of the proposed changes, or none. */
export type ApplyProposals = (
  operations: ProposedOperation[],
  options: { mostChanges: number; expectedSources: ReadExpectation[]; signal: AbortSignal },
) => Promise<MemoryMutation[]>

export interface AppliedReview {
  mutations: MemoryMutation[]
  decisionIds: string[]
  /** By the document judged: why its change could not be made. */
  failures: Map<string, RoutineProblem>
  /** How many of them were refused because a document had changed. */
  staleChanges: number
}

interface Needs {
  apply: ApplyProposals
  decisions: ReviewDecisions
  changes: ReviewChanges
}

interface Review {
  routine: RoutineDefinition
  judgments: ReviewedJudgment[]
  targets: MemoryDocument[]
  /** Filled as it goes on, so that a failure leaves no change untold. */
  applied: AppliedReview
}

/** Makes the changes of which the AI is sure, and asks the user about the others. */
export async function applyJudgments(
  ongoing: OngoingRun,
  review: Review,
  { apply, decisions, changes }: Needs,
) {
  const { routine, judgments, targets, applied } = review
  const { budgets, id } = routine
  const { signal } = ongoing.turn
  const rechecked = await readRechecked(ongoing, decisions)
  const wasTakenBack = await changes.findTakenBack(targets)
  const doubtful: ReviewedJudgment[] = []
  for (const judgment of judgments) {
    // Asked before each judgment, so that a turn which has ended makes no further change.
    ongoing.assertCurrent()
    const { operations, targetDocumentId } = judgment
    if (!operations.length) continue
    // In a recheck, a document without an open recommendation has been answered meanwhile, and the
    // user must not be asked about it again.
    const isAnswered = ongoing.run.maintenanceRefresh && !rechecked.has(targetDocumentId)
    if (isAnswered) continue
    // One operation that was taken back or is unsafe sends the whole judgment to the user, since
    // its operations belong together.
    if (operations.some(wasTakenBack) || !isSafe(judgment, ongoing, routine, targets)) {
      doubtful.push(judgment)
      continue
    }
    try {
      // The budget holds for the whole review: with 10 allowed and 8 made, this judgment may make
      // 2.
      const mostChanges = Math.max(0, budgets.maximumMemoryMutations - applied.mutations.length)
      const expectedSources = asChangedHere(judgment, applied)
      applied.mutations.push(...(await apply(operations, { mostChanges, expectedSources, signal })))
      // Comes after the change was made, because a remembered change that is not in the document
      // would look taken back by the user.
      await changes.remember(operations)
    } catch (failure) {
      // An ended turn stops the loop here. Any other failure is noted for this document, and the
      // next judgment still gets its chance.
      ongoing.assertCurrent()
      diagnostics.capture('routine.issue', failure, {
        routineId: id,
        stage: 'storage',
        outcome: 'partial',
        recoveryAction: 'retry',
      })
      if (failure instanceof SupportingMemoryChangedError) applied.staleChanges += 1
      applied.failures.set(targetDocumentId, problemOf(routine, failure))
    }
  }
  ongoing.assertCurrent()
  if (!doubtful.length) return
  // Built after all changes, so that the evidence carries the revisions which this review has left
  // behind.
  const proposed = doubtful.map((judgment) =>
    decisionOf(judgment, ongoing, review, rechecked.get(judgment.targetDocumentId)),
  )
  // One decision can cover several documents and then appears several times in the map, hence the
  // set.
  applied.decisionIds = ongoing.run.maintenanceRefresh
    ? await decisions.recordRefreshProposals([...new Set(rechecked.values())], proposed)
    : await decisions.recordBatch(proposed)
}

/** The recommendations that a run looks at again, by their documents, unless they have an answer now. */
async function readRechecked({ run }: OngoingRun, decisions: ReviewDecisions) {
  const rechecked = new Map<string, MaintenanceDecision>()
  for (const { decisionId, revision, targetIds } of run.maintenanceRefresh?.decisions ?? []) {
    const decision = await decisions.get(decisionId)
    const isOpen = decision.disposition === 'pending'
    // A decision that was answered or altered since the recheck was requested is no longer the one
    // to look at.
    if (!isOpen || maintenanceDecisionRevision(decision) !== revision) continue
    // When two decisions name the same document, the first keeps it.
    for (const id of targetIds) if (!rechecked.has(id)) rechecked.set(id, decision)
  }
  return rechecked
}

/** What a judgment rests on: a change that the same review has made to it doesn't count as one. */
function asChangedHere({ readExpectations }: ReviewedJudgment, { mutations }: AppliedReview) {
  return readExpectations.map((expectation) => {
    const made = mutations.filter(({ documentId }) => documentId === expectation.documentId)
    const { afterRevision: revision, affectedPaths = [] } = made.at(-1) ?? {}
    // Say a document was reviewed at revision A and this review took it to B and then C: the first
    // change began at A, so C is expected now, at its latest path. Had the first change begun at
    // another revision, someone else had edited the document in between, and the old expectation
    // stays so that the difference is noticed.
    if (!revision || made[0]?.beforeRevision !== expectation.revision) return expectation
    return { ...expectation, revision, path: affectedPaths.at(-1) ?? expectation.path }
  })
}

/** Whether a change may be made without the user, who can still undo it. */
function isSafe(
  { judgment, confidence, operations }: ReviewedJudgment,
  { policy, run }: OngoingRun,
  { id }: RoutineDefinition,
  targets: MemoryDocument[],
) {
  const isOfTask = ({ documentId }: ProposedOperation) =>
    targets.some((target) => target.id === documentId && declaresTask(target.frontmatter))
  // All of these must hold. A recheck never changes anything by itself, trash and documents of
  // tasks need the user, and the monthly review may not put anything away alone.
  return (
    !run.maintenanceRefresh &&
    policy.memoryMaintenance.mode === 'autonomous' &&
    judgment === 'confirmed' &&
    confidence === 'high' &&
    !operations.some((operation) => operation.type === 'trash' || isOfTask(operation)) &&
    !(id === 'memory-review-monthly' && operations.some(putsAway))
  )
}

const closedStates = ['archived', 'closed', 'done', 'cancelled']

function putsAway(operation: ProposedOperation) {
  if (operation.type === 'move') {
    // Only a whole part of the path counts, in any case and with either slash: Archive/plan.md is
    // put away, notes/archive.md is not.
    return operation.destination.toLowerCase().split(/[\\/]/).includes('archive')
  }
  if (operation.type !== 'update-fields') return false
  // Fields that are not being changed become empty and match no closed state, while Done matches
  // done.
  const { status = '', lifecycle = '' } = operation.fields
  return [status, lifecycle].some((state) => closedStates.includes(state.toLowerCase()))
}

function decisionOf(
  judgment: ReviewedJudgment,
  ongoing: OngoingRun,
  { routine, targets, applied }: Omit<Review, 'judgments'>,
  previous: MaintenanceDecision | undefined,
) {
  const { findingFingerprint, targetRevision, targetDocumentId } = judgment
  const target = targets.find(({ id }) => id === targetDocumentId)
  // An empty recommendation gives way to the rationale, and a document missing from the targets
  // gets a general title.
  return buildDecision(
    ongoing.run,
    routine,
    {
      previous,
      findingFingerprint,
      evidenceRevisions: [targetRevision],
      title: target?.title.slice(0, 300) ?? 'Unresolved maintenance judgment',
      recommendation: judgment.recommendation || judgment.rationale,
      proposedOperations: judgment.operations,
      evidenceSubjects: asChangedHere(judgment, applied),
    },
    ongoing.now().toISOString(),
  )
}

function problemOf({ id }: RoutineDefinition, failure: unknown): RoutineProblem {
  if (failure instanceof SupportingMemoryChangedError)
    return routineProblemForFailure(id, 'review-sources-changed', true)
  const code = failure instanceof ProductError ? failure.code : undefined
  // Trying the same operation again would meet the same policy, so automatic retry is switched
  // off.
  if (code === 'policy-blocked')
    return { ...routineProblemForFailure(id, 'review-operation-unsafe'), automaticRetry: false }
  if (code === 'conflict') return routineProblemForFailure(id, 'operation-failed', true)
  return routineProblem(id, failure, { retryable: true, stage: 'storage' })
}
