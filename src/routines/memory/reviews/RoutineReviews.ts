/*
 * Runs one review of the memory as a step of a routine run, possibly over several turns. A turn
 * picks its documents and saves that choice, has the reviewer judge them, and then either queues
 * another turn for those still pending or archives the judgments, applies them and moves the
 * cursor. The checkpoint in the run ties the turns together: it holds the occurrence under which
 * judgments are saved and the cursor to write at the end. A failure after the choice becomes a
 * receipt of this review and does not escape, unless the turn itself has ended.
 */
import { diagnostics } from '../../../shared/diagnostics/DiagnosticsFacade.ts'
import type { MemoryDocument } from '../../../shared/memory/memoryDocument.ts'
import { sourceSnapshotHash } from '../../../shared/node/health/sourceSnapshotHash.ts'
import type { RoutineStore } from '../../../shared/node/routineStore/RoutineStoreOperations.ts'
import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import type { HealthFinding } from '../../../shared/records/memoryHealth.ts'
import {
  reviewConnectorReads,
  reviewContinuationOf,
} from '../../../shared/records/reviewContinuation.ts'
import type { TargetOutcome } from '../../../shared/records/routineProgress.ts'
import type { RoutineDefinition } from '../../../shared/records/routines.ts'
import {
  routineProblem,
  routineProblemForFailure,
} from '../../../shared/routines/routineProblem.ts'
import type { MemoryRepository } from '../../../workspace/repository/MemoryRepository.ts'
import type { OngoingRun } from '../../executor/OngoingRun.ts'
import type { TurnEnd } from '../../executor/TurnEnd.ts'
import type { MemoryReviews } from '../MemoryReviews.ts'
import { type AppliedReview, type ApplyProposals, applyJudgments } from './applyJudgments.ts'
import type { MemoryReviewer, MemoryReviewId, ReviewOutcome } from './MemoryReviewer.ts'
import type { ReviewChanges } from './ReviewChanges.ts'
import type { ReviewDecisions } from './ReviewDecisions.ts'
import { reopenDecisions } from './reopenDecisions.ts'
import {
  failedReceipt,
  reviewReceipt,
  savedTargetsReceipt,
  unfinishedReceipt,
} from './reviewReceipts.ts'
import { selectReviewTargets } from './selectReviewTargets.ts'

interface Needs {
  memory: Pick<MemoryRepository, 'list' | 'snapshot' | 'readWhole' | 'withMutationJournal'>
  store: Pick<RoutineStore, 'readCursor' | 'writeCursor'>
  reviewer: MemoryReviewer
  apply: ApplyProposals
  decisions: ReviewDecisions
  changes: ReviewChanges
  /** What a check of the memory has found and nobody has settled: some hundred at most. */
  openFindings(): Promise<HealthFinding[]>
}

/** What one review is about. */
interface Plan {
  routine: RoutineDefinition & { id: MemoryReviewId }
  targets: MemoryDocument[]
  /** Documents that earlier turns could not judge. */
  settled: TargetOutcome[]
  /**
   * Connector reads already spent on this review, which count against the same budget.
   */
  earlierReads: number
  startedAt: string
}

/** The weekly and the monthly review of the memory. */
export class RoutineReviews implements MemoryReviews {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /**
   * Answers a turn end only when documents are still pending. Undefined means that this review is
   * over for the run, whether it was finished, reused from before or failed.
   */
  async review(ongoing: OngoingRun, routine: RoutineDefinition): Promise<TurnEnd | undefined> {
    if (await isDoneAlready(ongoing, routine)) return undefined
    const isMonthly = routine.id === 'memory-review-monthly'
    ongoing.report({
      phase: isMonthly ? 'reviewing' : 'reconciling',
      completed: ongoing.receipts.length,
      total: ongoing.definitions.length + 1,
      currentStep: routine.title,
      message: isMonthly
        ? 'Reviewing bounded unresolved memory evidence.'
        : 'Reconciling bounded commitments and recent decisions.',
    })
    // A retry or a recheck is about documents already named, so it leaves the other decisions of
    // the user alone.
    if (isMonthly && !ongoing.retriedStep && !ongoing.run.maintenanceRefresh)
      await this.#reopenDecisions(ongoing.now().toISOString())
    const plan = await this.#plan(ongoing, routine as Plan['routine'])
    // Created out here and filled in place, so that the receipt of a failure can still tell which
    // changes were made before it.
    const applied: AppliedReview = {
      mutations: [],
      decisionIds: [],
      staleChanges: 0,
      failures: new Map(),
    }
    // Tells the catch below how far the review came: a failure while asking is one of the runtime,
    // a later one is of the storage.
    let stage: 'runtime' | 'storage' = 'runtime'
    try {
      const outcome = await this.#ask(ongoing, plan)
      const { effectiveProfile, fallbackReason } = outcome
      ongoing.change({ effectiveProfile, fallbackReason })
      const failures = failuresOf(ongoing, plan, outcome)
      // Nothing is applied and the cursor stays while documents are pending. The judgments made so
      // far are kept through saveBatch and can be loaded by the next turn.
      if (outcome.pendingTargetIds.length) return goOnLater(ongoing, plan, outcome, failures)
      stage = 'storage'
      await this.#finish(ongoing, plan, { outcome, failures, applied })
    } catch (failure) {
      // When the turn has ended this throws, so a run that is no longer current gets no receipt
      // and is not saved.
      ongoing.assertCurrent()
      noteFailure(ongoing, plan, { failure, stage, applied })
      await ongoing.save()
      return undefined
    }
    return undefined
  }

  async #reopenDecisions(now: string) {
    const { decisions, openFindings, memory } = this.#needs
    const findings = await openFindings()
    await reopenDecisions({ decisions, findings, documents: memory.snapshot(), now })
  }

  /** Chooses the documents, and saves that choice before the AI is asked. */
  async #plan(ongoing: OngoingRun, routine: Plan['routine']): Promise<Plan> {
    const { memory, store } = this.#needs
    const { run } = ongoing
    const { id } = routine
    const startedAt = ongoing.now().toISOString()
    const continuation = reviewContinuationOf(run)
    const isContinued = continuation?.routineId === id
    const documents = await memory.list()
    const cursor = await store.readCursor(run.workspaceId, id)
    // A recheck and a continued review keep the documents of the run. Another review of the same
    // run, which has no part in the continuation, chooses its own.
    const chosen = run.maintenanceRefresh || isContinued ? run.targetIds : []
    // The documents of a retry go before those of the run; a retry that names none falls back to
    // them.
    const given = run.retry?.targetIds.length ? run.retry.targetIds : chosen
    // Given ids keep their order, and those no longer in the memory drop out. The cursor is passed
    // on unchanged, because named documents say nothing about how far the regular round has come.
    const selection = given.length
      ? {
          documents: given.flatMap((id) => documents.find((document) => document.id === id) ?? []),
          nextCursor: cursor,
        }
      : selectReviewTargets(documents, routine, cursor, startedAt.slice(0, 10))
    // The checkpoint of an earlier turn wins over the new selection. Say the cursor is 0 and the
    // first turn chose up to 50: a continued turn selects by id and would get 0 again, but the
    // saved 50 is what must be written at the end. A retry uses the occurrence it came from, so
    // that judgments saved there are found.
    const saved = run.reviewCheckpoints?.[id] ?? {
      occurrenceId: run.retry?.sourceOccurrenceId ?? run.occurrenceId,
      nextCursor: selection.nextCursor,
    }
    const plan: Plan = {
      routine,
      targets: await memory.readWhole(selection.documents),
      settled: isContinued ? continuation.failures : [],
      earlierReads: reviewConnectorReads(run, id),
      startedAt,
    }
    // The chosen ids are written into the run only by a fresh choice or a retry. A continued turn
    // or a recheck must not narrow the list when a document has vanished.
    ongoing.change({
      reviewCheckpoints: { ...run.reviewCheckpoints, [id]: saved },
      ...(!run.maintenanceRefresh &&
        !isContinued && { targetIds: plan.targets.map((target) => target.id) }),
    })
    ongoing.add(savedTargetsReceipt({ ...plan, completedAt: startedAt }))
    await ongoing.save()
    return plan
  }

  #ask(ongoing: OngoingRun, { routine, targets, settled, earlierReads }: Plan) {
    const { run, works, policy, profile, retries, turn } = ongoing
    // Relies on the checkpoint that the plan has just put into the run, so it must not be called
    // before.
    const { occurrenceId, refreshId = null } = run.reviewCheckpoints![routine.id]!
    const { reviews, stages } = works.journal(run, routine.id)
    // Whatever is listed here makes saved judgments void when it changes. The date is cut to the
    // day in UTC, so judgments saved before midnight are not used after it, while the time of day
    // makes no difference.
    const context = [
      run.workspaceId,
      routine.version,
      policy,
      refreshId,
      ongoing.now().toISOString().slice(0, 10),
    ]
    // The reviewer gets what is left of the budget for connector reads, never less than zero: with
    // 20 allowed and 15 spent it may make 5, with 25 spent none. Settled ids are passed only for
    // documents that are still among the targets.
    return this.#needs.reviewer.review({
      routineId: routine.id,
      profile,
      documents: targets,
      settledTargetIds: settled
        .map(({ targetId }) => targetId)
        .filter((targetId) => targets.some(({ id }) => id === targetId)),
      mostConnectorReads: Math.max(0, routine.budgets.maximumConnectorReads - earlierReads),
      ...(ongoing.isBesideUser && { mostAtATime: 2 }),
      ...(run.retry?.supervision && { recoveryStrategy: run.retry.supervision.strategy }),
      deadlineAt: ongoing.deadlineOf(routine),
      now: () => ongoing.now(),
      retries,
      signal: turn.signal,
      assertCurrent: () => ongoing.assertCurrent(),
      yieldRequested: () => ongoing.yieldRequested(),
      stages,
      saved: {
        load: () => reviews.load(occurrenceId),
        saveBatch: (batch) => reviews.saveBatch(occurrenceId, batch),
        contextHash: sha256Hex(JSON.stringify(context)),
        snapshotHash: sourceSnapshotHash(this.#needs.memory.snapshot()),
      },
    })
  }

  /**
   * The order matters: judgments are archived before the memory is touched, and the cursor moves
   * only after the changes were tried. If an earlier step throws, the cursor stays where it was.
   */
  async #finish(ongoing: OngoingRun, plan: Plan, result: Reviewed) {
    const { memory, decisions } = this.#needs
    const { routine, targets, earlierReads } = plan
    const { outcome, failures, applied } = result
    const { run, works, profile } = ongoing
    const { judgments } = outcome
    ongoing.change({ continuation: undefined })
    const reviewProofIds = await works.archiveReview(run, routine.id, judgments, targets)
    await memory.withMutationJournal(works.journal(run, routine.id), () =>
      applyJudgments(ongoing, { routine, judgments, targets, applied }, this.#needs),
    )
    // Failures of the reviewer and of single changes both count. They make the review partial but
    // do not stop the steps below.
    const isComplete = !outcome.partialReason && !failures.size && !applied.failures.size
    // An incomplete recheck settles nothing, so its decisions are not closed on half of the
    // evidence.
    const recheck =
      run.maintenanceRefresh && isComplete ? await decisions.settleRecheck(run, judgments) : null
    // Moves even when some documents have failed. They are left to a retry, or one document that
    // can't be judged would hold up all that follow.
    if (!run.maintenanceRefresh) await this.#moveCursor(ongoing, routine)
    // Unfinished work goes before open questions when both apply.
    if (!isComplete) ongoing.change({ attention: 'partial' })
    else if (applied.decisionIds.length) ongoing.change({ attention: 'decision' })
    ongoing.add(
      reviewReceipt(
        { ...plan, completedAt: ongoing.now().toISOString() },
        { ...result, reviewProofIds, earlierReads, recheck, providerId: profile.providerId },
      ),
    )
    await ongoing.save()
  }

  /** The next review begins where this one has ended, but for its retries: they come late. */
  async #moveCursor(ongoing: OngoingRun, { id }: Plan['routine']) {
    const { workspaceId, reviewCheckpoints } = ongoing.run
    const checkpoint = reviewCheckpoints![id]!
    // Writes at most once per checkpoint. If the cursor was set to 50 by this run and a newer run
    // has brought it to 100, a retry that carries the checkpoint must not put it back to 50.
    if (checkpoint.hasMovedCursor) return
    await this.#needs.store.writeCursor(workspaceId, id, checkpoint.nextCursor)
    const moved = { ...checkpoint, hasMovedCursor: true }
    ongoing.change({ reviewCheckpoints: { ...reviewCheckpoints, [id]: moved } })
  }
}

interface Reviewed {
  outcome: ReviewOutcome
  failures: Map<string, TargetOutcome>
  applied: AppliedReview
}

/** A run of several reviews need not repeat those that have ended while it goes on with another. */
async function isDoneAlready(ongoing: OngoingRun, { id }: RoutineDefinition) {
  const { run, works } = ongoing
  const continuation = reviewContinuationOf(run)
  const earlier = run.stepReceipts.find(({ stepId }) => stepId === id)
  // Only a run that is going on with another review may skip this one. Without a continuation, or
  // when it is this review that continues, the work is done even if a receipt exists.
  if (!continuation || continuation.routineId === id || !earlier) return false
  // A receipt alone is not enough: null means that it can't be reused, and then the review runs
  // again.
  const reusable = await works.reusableStep(run, earlier)
  if (reusable) ongoing.add(reusable)
  return reusable !== null
}

/** All documents that could not be judged, in this turn or before. */
function failuresOf(
  ongoing: OngoingRun,
  { routine, settled, targets }: Plan,
  { failures, effectiveProfile }: ReviewOutcome,
) {
  // Keyed by document, so a new failure replaces the earlier one of the same document and nothing
  // is listed twice.
  const outcomes = new Map(settled.map((outcome) => [outcome.targetId, outcome]))
  const { providerId } = effectiveProfile
  const add = (targetId: string, code: string, observedAt: string, retryNotBefore?: string) =>
    outcomes.set(targetId, {
      targetId,
      observedAt,
      outcome: 'failed',
      counts: {},
      problem: {
        ...routineProblemForFailure(routine.id, code, true, providerId),
        ...(retryNotBefore && { retryNotBefore }),
      },
    })
  for (const { targetId, code, observedAt, retryNotBefore } of failures)
    add(targetId, code, observedAt, retryNotBefore)
  // Documents named by a retry that the plan no longer found were never shown to the reviewer.
  // Without this they would vanish from the result untold.
  const gone = ongoing.run.retry?.targetIds.filter((id) => !targets.some((one) => one.id === id))
  for (const id of gone ?? []) add(id, 'review-sources-changed', ongoing.now().toISOString())
  return outcomes
}

function goOnLater(
  ongoing: OngoingRun,
  plan: Plan,
  outcome: ReviewOutcome,
  failures: Map<string, TargetOutcome>,
): TurnEnd {
  const { routine, targets, earlierReads } = plan
  const { run } = ongoing
  ongoing.add(
    unfinishedReceipt({ ...plan, completedAt: ongoing.now().toISOString() }, outcome, failures),
  )
  // Only the pending documents are handed on, together with all failures so far. Reads are summed
  // over the turns: 5 earlier and 3 now give 8. The batch number starts at 1 and grows by one with
  // each further turn.
  return {
    state: 'queued',
    message: 'Memory review is continuing automatically.',
    reached: {
      completed: outcome.judgments.length,
      total: targets.length,
      currentStep: routine.title,
    },
    continuation: {
      targetIds: outcome.pendingTargetIds,
      targetOutcomes: [...failures.values()],
      counts: {
        reviewContinuation: 1,
        reviewRoutineIndex: run.routineIds.indexOf(routine.id),
        connectorReads: earlierReads + outcome.connectorReads,
      },
      batch: (run.continuation?.batch ?? 0) + 1,
    },
  }
}

/** Ends only this review: the next routine of the run may still do its work. */
function noteFailure(
  ongoing: OngoingRun,
  plan: Plan,
  {
    failure,
    stage,
    applied,
  }: { failure: unknown; stage: 'runtime' | 'storage'; applied: AppliedReview },
) {
  const { routine } = plan
  const { providerId } = ongoing.profile
  const known = routineProblem(routine.id, failure, { retryable: true, providerId, stage })
  // An unknown failure while storing gets a text that names the review and what to check; problems
  // already recognised keep their own.
  const problem =
    stage === 'storage' && known.code === 'unknown'
      ? {
          ...known,
          summary: `${routine.title} could not save its results`,
          resolution:
            'Check that the workspace is available and the disk has free space, then retry the unfinished review.',
        }
      : known
  diagnostics.capture('routine.issue', failure, {
    routineId: routine.id,
    stage,
    outcome: 'partial',
    retryable: true,
  })
  // Marks the run as partial, while the receipt below lists the changes that were made before the
  // failure.
  ongoing.change({ attention: 'partial' })
  const completedAt = ongoing.now().toISOString()
  ongoing.add(failedReceipt({ ...plan, completedAt }, problem, applied))
}
