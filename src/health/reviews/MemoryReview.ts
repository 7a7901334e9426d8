/*
 * Takes documents through a review by the AI and returns judgments, failures and what is still
 * pending. Saved judgments are loaded first, the open documents are grouped and cut into batches,
 * and each batch is asked, with one correction for missing answers. Batches that time out or give
 * invalid output are cut smaller and worked in a second pass. The lanes share the maps and flags
 * of the instance, so a document counts as done as soon as its judgment is accepted. Valid
 * judgments are saved while answers arrive, which lets a later turn go on from there.
 */
import * as z from 'zod'
import type {
  ReviewFailure,
  ReviewOutcome,
  ReviewRequest,
} from '../../routines/memory/reviews/MemoryReviewer.ts'
import type { ReviewedJudgment } from '../../routines/memory/reviews/ReviewDecisions.ts'
import { runKeyedWorkLanes } from '../../routines/runKeyedWorkLanes.ts'
import type { CapacityLease } from '../../runtime/registry/AiCapacityArbiter.ts'
import { routineFailureCode } from '../../runtime/stages/failureCodes.ts'
import { routineBatchSize } from '../../runtime/stages/routineBatchSize.ts'
import { AgentRunBudgets, timeLeft } from '../../runtime/stages/stageBudgets.ts'
import { chunksOf } from '../../shared/chunksOf.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { extractRetryNotBefore } from '../../shared/errors/extractRetryNotBefore.ts'
import { readExpectationsOf } from '../../shared/health/readExpectationsOf.ts'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { SavedValue } from '../SavedValue.ts'
import { askReviewer, marginMs, type ReviewPlace } from './askReviewer.ts'
import type { ReviewQuestion } from './buildReviewPrompt.ts'
import { type DocumentGroup, groupLinkedDocuments } from './groupLinkedDocuments.ts'
import { mostInBatch, parseReviewOutput } from './parseReviewOutput.ts'
import type { ReviewAnswer } from './ReviewEvents.ts'
import { SavedJudgments } from './SavedJudgments.ts'

interface Batch extends DocumentGroup {
  /** It was part of one that was too much for the AI. */
  isSplit?: true
}

interface Question {
  asked: MemoryDocument[]
  /** All that is judged together, including what is judged already. */
  batch: MemoryDocument[]
  /**
   * Comes from the lane, and can end this question when the other lane fails.
   */
  signal: AbortSignal
  correction?: ReviewQuestion['correction']
  /** The answer that is to be corrected rests on more than the AI was given. */
  restsOnMore?: boolean
}

/** So few documents that the AI should manage them in time. */
const smallBatch = 2

const splitSchema = z.array(z.string())
/**
 * When the list is full, the oldest entries are dropped; those documents may start in a large
 * batch again.
 */
const mostRemembered = 100

/** Thrown when nothing more may begin: what is left belongs to the next turn. */
const reviewStopped = Symbol('review stopped')

/** One review of some documents, from the judgments of earlier turns to those that are still missing. */
export class MemoryReview {
  #place: ReviewPlace
  #request: ReviewRequest
  #acquireExtra: () => Promise<CapacityLease | null>
  #saved: SavedJudgments
  #judgments = new Map<string, ReviewedJudgment>()
  #failures = new Map<string, ReviewFailure>()
  /**
   * Filled during the first pass and worked in the second. Parts are never larger than smallBatch,
   * so the second pass adds nothing to it.
   */
  #splits: Batch[] = []
  /** The documents, as they are, that were too much for the AI in a larger batch; also in earlier turns. */
  #wereSplit: string[] = []
  #savedSplits: SavedValue<string[]>
  /**
   * Until this is set, nobody is asked whether to yield, so other work can't keep a turn from its
   * first batch.
   */
  #hasStarted = false
  /**
   * Once set, it stays set: batches that haven't begun return without asking the AI.
   */
  #isStopped = false
  #isBlocked = false
  #partialReason: string | null = null
  #profile: Pick<ReviewOutcome, 'effectiveProfile' | 'fallbackReason'>

  constructor(
    place: ReviewPlace,
    request: ReviewRequest,
    acquireExtra: () => Promise<CapacityLease | null>,
  ) {
    const { effective, fallbackReason } = place.configuration
    const { saved, stages, routineId, documents } = request
    const { allowedConnectorTools, externalAccounts } = place.mail ?? {}
    // What the AI may reach is part of the context hash, so a change of profile, tools or accounts
    // leads to other keys for the remembered splits.
    const access = [effective, allowedConnectorTools, externalAccounts]
    const context = [saved.contextHash, access, routineId, 'memory-review-1']
    const contextHash = sha256Hex(JSON.stringify(context))
    const splitKey = sha256Hex(
      JSON.stringify(['review-splits-v1', contextHash, saved.snapshotHash]),
    )
    this.#place = place
    this.#request = request
    this.#acquireExtra = acquireExtra
    this.#saved = new SavedJudgments(saved, contextHash, documents)
    this.#savedSplits = new SavedValue(stages, splitKey, splitSchema)
    this.#profile = { effectiveProfile: effective, fallbackReason }
  }

  async run(): Promise<ReviewOutcome> {
    const { documents, mostAtATime = mostInBatch, recoveryStrategy } = this.#request
    this.#assertCurrent()
    // Must come before the open documents are chosen, or judged ones would be asked about again.
    // Judgments of settled documents are dropped.
    for (const judgment of await this.#saved.load()) {
      if (!this.#isSettled(judgment.targetDocumentId)) this.#accept(judgment)
    }
    this.#wereSplit = (await this.#savedSplits.read()) ?? []
    const size = routineBatchSize(recoveryStrategy, Math.min(mostAtATime, mostInBatch))
    const wasSplit = (document: MemoryDocument) => this.#wereSplit.includes(identityOf(document))
    const open = documents.filter(({ id }) => !this.#isDone(id))
    // One document that was split before makes its whole group small: a group of five becomes
    // parts of 2, 2 and 1.
    const batches = groupLinkedDocuments(open).flatMap((group) =>
      split(group, group.documents.some(wasSplit) ? Math.min(size, smallBatch) : size),
    )
    try {
      await this.#work(batches)
      // The smaller parts wait until the first pass is through. If that pass throws, they aren't
      // tried in this turn.
      if (this.#timeLeft() > 0) await this.#work(this.#splits)
    } catch (failure) {
      this.#giveUp(failure)
    }
    return this.#outcome()
  }

  #work(items: Batch[]) {
    const { signal, mostAtATime } = this.#request
    return runKeyedWorkLanes({
      items,
      signal,
      keys: ({ keys }) => keys,
      // A caller that sets mostAtATime gets no extra lane. The rest is checked at each call, since
      // time and the stop flag change during the work.
      allowExtra: () => mostAtATime === undefined && this.#timeLeft() > 0 && !this.#isStopped,
      acquireExtra: this.#acquireExtra,
      work: (batch, laneSignal) => this.#review(batch, laneSignal),
    })
  }

  /** What goes wrong with one batch ends the review only when the next would fare no better. */
  async #review(batch: Batch, signal: AbortSignal) {
    // Checked again here, because documents can have been judged since the batches were made.
    const documents = batch.documents.filter(({ id }) => !this.#isDone(id))
    if (!documents.length || this.#isStopped) return
    const startedAt = performance.now()
    let outcome: 'completed' | 'partial' = 'completed'
    try {
      await this.#judge(documents, signal, batch.isSplit)
    } catch (failure) {
      // Documents of a stopped batch get no failure from here, so those without one stay pending
      // for the next turn.
      if (failure === reviewStopped) return
      // The other lane has failed, or the user has stopped the review: nothing is wrong with this batch.
      signal.throwIfAborted()
      outcome = 'partial'
      const code = routineFailureCode(failure)
      const retryNotBefore = extractRetryNotBefore(failure)
      this.#noteFailures(documents, code, retryNotBefore)
      // Only these two codes can depend on the size or content of the batch. A failure that names
      // a time for the retry ends the review even so, since the next batch would have to wait as
      // well.
      const isOfBatch = code === 'timeout' || code === 'invalid-structured-output'
      if (retryNotBefore || !isOfBatch) throw failure
      this.#partialReason = 'Some targets still need review; completed work was saved.'
      await this.#split(batch)
    } finally {
      // Also runs for a stopped batch, whose outcome stays "completed"; the two counts show how
      // much was really judged.
      const durationMs = performance.now() - startedAt
      const completedTargets = documents.filter(({ id }) => this.#judgments.has(id)).length
      const count = documents.length
      diagnostics.emit('routine.review-batch', { outcome, durationMs, count, completedTargets })
    }
  }

  async #split({ documents, keys }: Batch) {
    const left = documents.filter(({ id }) => !this.#isDone(id))
    // Ends the splitting: a batch of two that fails again keeps its noted failure.
    if (left.length <= smallBatch) return
    diagnostics.emit('routine.review-split', { count: left.length })
    this.#splits.push(
      ...split({ documents: left, keys }, smallBatch).map((batch) => {
        return { ...batch, isSplit: true as const }
      }),
    )
    // Written at once, so that the next turn starts small even if this one ends before the parts
    // are asked.
    this.#wereSplit = [...this.#wereSplit, ...left.map(identityOf)].slice(-mostRemembered)
    await this.#savedSplits.write(this.#wereSplit)
  }

  /** Asks about the documents, and once more about those of which the answer says nothing valid. */
  async #judge(documents: MemoryDocument[], signal: AbortSignal, isRetry = false) {
    await this.#begin(documents, { isRetry })
    const { answer, issues } = await this.#ask({ asked: documents, batch: documents, signal })
    const missing = documents.filter(({ id }) => !this.#judgments.has(id))
    if (!missing.length || this.#timeLeft() <= 0) return
    // If this stops for lack of time, the judgments from the first answer are kept, as they have
    // already been accepted and saved.
    await this.#begin(missing, { isRetry: true, isRepair: true })
    const correction = { issues, submission: JSON.stringify(answer.value ?? answer.text) }
    await this.#ask({
      asked: missing,
      batch: documents,
      signal,
      correction,
      restsOnMore: answer.hasLookedFurther,
    })
  }

  async #ask({ asked, batch, signal, correction, restsOnMore = false }: Question) {
    const { routineId, deadlineAt, now, documents } = this.#request
    /** Saves what is valid at once: the AI may add to its answer, or never come to its end. */
    const take = async (answer: ReviewAnswer) => {
      // Judgments are taken for the asked documents alone, while all documents of the request are
      // at hand for checking.
      const parsed = parseReviewOutput(answer, asked, documents)
      for (const judgment of parsed.judgments) this.#accept(judgment)
      // Gathers the whole batch, not just what was asked. After a correction of one document in
      // five, the four earlier judgments are saved along with the new one.
      const judged = batch.flatMap(({ id }) => this.#judgments.get(id) ?? [])
      // Between accepting and saving, so that nothing is written for a request that is no longer
      // current.
      this.#assertCurrent()
      await this.#saved.save(batch, judged, restsOnMore || answer.hasLookedFurther)
      return parsed
    }
    const answer = await askReviewer(this.#place, {
      routineId,
      deadlineAt,
      now,
      signal,
      correction,
      documents: asked,
      // Failures in an interim answer are ignored, because a later one may still supply the
      // judgment.
      onAnswer: async (answer) => {
        await take(answer)
      },
    })
    const { failures, issues } = await take(answer)
    // Documents that have a judgment are skipped inside, so an invalid duplicate can't mark them
    // as failed.
    for (const [id, code] of failures) this.#noteFailures([{ id }], code)
    if (answer.isBlocked) this.#isBlocked = true
    if (answer.profile) {
      const { effective, fallbackReason } = answer.profile
      const { connectionId, accountScope } = this.#request.profile
      // The requested connection and account come first, and whatever the answer reports replaces
      // them.
      const effectiveProfile = { connectionId, accountScope, ...effective }
      this.#profile = { effectiveProfile, fallbackReason }
    }
    return { answer, issues }
  }

  /** Just before the AI is asked. Between two batches, others may come first. */
  async #begin(documents: MemoryDocument[], { isRetry = false, isRepair = false }) {
    const { routineId, retries, yieldRequested } = this.#request
    const { timeoutMs } = AgentRunBudgets[isRepair ? 'repair' : 'review']
    // A question begins only when its full timeout and the margin still fit before the deadline.
    const isLate = () => this.#timeLeft() < timeoutMs + marginMs
    this.#assertCurrent()
    // A correction doesn't yield, since it finishes a batch that is already under way.
    const mustYield = async () => this.#hasStarted && !isRepair && (await yieldRequested())
    if (this.#isStopped || isLate() || (await mustYield())) this.#stop()
    if (isRetry) {
      // Sorted, so that the same documents in another order give the same evidence. A new revision
      // or another profile counts as new evidence.
      const evidence = [
        routineId,
        this.#profile.effectiveProfile,
        documents.map(({ id, revision }) => [id, revision]).sort(),
      ]
      await retries.claim({
        evidenceRevision: sha256Hex(JSON.stringify(evidence)),
        implementationRevision: 'memory-review-repair-1',
      })
      // Claiming takes time, so currency and deadline are checked a second time before the AI is
      // asked.
      this.#assertCurrent()
      if (isLate()) this.#stop()
    }
    this.#hasStarted = true
  }

  #stop(): never {
    this.#isStopped = true
    throw reviewStopped
  }

  #accept(judgment: Omit<ReviewedJudgment, 'readExpectations'>) {
    const { targetDocumentId } = judgment
    // Computed from the documents of this request, for loaded judgments as well as new ones.
    const readExpectations = readExpectationsOf(judgment, this.#request.documents)
    this.#judgments.set(targetDocumentId, { ...judgment, readExpectations })
    // A judgment from a smaller part or a correction clears the failure noted before it.
    this.#failures.delete(targetDocumentId)
  }

  /** What says more about a failure takes the place of what was known. */
  #noteFailures(documents: Pick<MemoryDocument, 'id'>[], code: string, retryNotBefore?: string) {
    const saysLittle = code === 'budget-reached' || code === 'invalid-structured-output'
    for (const { id: targetId } of documents) {
      if (this.#isDone(targetId)) continue
      const known = this.#failures.get(targetId)
      // A known "timeout" survives a later "invalid-structured-output", but the reverse order
      // replaces it. A time for the retry always gets through.
      if (known && !retryNotBefore && (saysLittle || known.code === code)) continue
      const observedAt = new Date().toISOString()
      this.#failures.set(targetId, {
        targetId,
        code,
        observedAt,
        ...(retryNotBefore && { retryNotBefore }),
      })
    }
  }

  #giveUp(failure: unknown) {
    this.#request.signal.throwIfAborted()
    this.#assertCurrent()
    // With no judgment at all there is no partial result to return, so the caller gets the failure
    // itself. Judgments from earlier turns count here.
    if (!this.#judgments.size) throw failure
    const code = routineFailureCode(failure)
    this.#partialReason = 'The provider review stopped before every target could be reviewed.'
    // With a spent budget, documents without a failure stay pending instead of being marked as
    // failed.
    if (code !== 'budget-reached')
      this.#noteFailures(this.#request.documents, code, extractRetryNotBefore(failure))
  }

  #outcome(): ReviewOutcome {
    const { documents } = this.#request
    const failures = documents.flatMap(({ id }) => this.#failures.get(id) ?? [])
    // Settled documents are in none of the three lists, and a failed one isn't pending.
    const pending = documents.filter(({ id }) => !this.#isDone(id) && !this.#failures.has(id))
    // Pending documents mean another turn, which can build only on judgments that were saved.
    if (pending.length) this.#saved.assertAllSaved(this.#judgments.keys())
    // The first failure in document order supplies the issue code, unless access was blocked. With
    // pending documents alone, code and reason are null.
    const [first] = failures
    return {
      judgments: documents.flatMap(({ id }) => this.#judgments.get(id) ?? []),
      failures,
      pendingTargetIds: pending.map(({ id }) => id),
      connectorReads: this.#place.mail?.evidence.reads ?? 0,
      ...this.#profile,
      issueCode: first ? (this.#isBlocked ? 'policy-blocked' : first.code) : null,
      partialReason: first ? (this.#partialReason ?? this.#reasonFor(failures.length)) : null,
    }
  }

  #reasonFor(count: number) {
    const reviews = `${count.toLocaleString()} ${count === 1 ? 'review needs' : 'reviews need'} retry because`
    return this.#isBlocked
      ? `${reviews} optional evidence access was unavailable.`
      : `${reviews} the structured response could not be validated.`
  }

  #isSettled(documentId: string) {
    return this.#request.settledTargetIds.includes(documentId)
  }

  #isDone(documentId: string) {
    return this.#judgments.has(documentId) || this.#isSettled(documentId)
  }

  #timeLeft() {
    return timeLeft(this.#request)
  }

  #assertCurrent() {
    this.#request.signal.throwIfAborted()
    this.#request.assertCurrent()
  }
}

/**
 * The revision is included, so an edited document no longer matches its remembered split and may
 * join a full batch again.
 */
function identityOf({ id, path, revision }: MemoryDocument) {
  return sha256Hex(JSON.stringify([id, path, revision]))
}

/**
 * Each part keeps all keys of its group, even those that stem from documents in another part.
 */
function split({ documents, keys }: DocumentGroup, size: number): Batch[] {
  return chunksOf(documents, size).map((chunk) => ({ documents: chunk, keys }))
}
