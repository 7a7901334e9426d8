/*
 * Makes one pass over the findings of the health process: it repairs, lets the AI judge, and
 * repairs once more if the judging has led to repairs. The private fields are a tally which the
 * steps add to and from which the result is built at the end, so an instance serves for one run. A
 * blocked pass begins no further stage, and one that has yielded leaves the rest to a later pass.
 * The policy is asked for again along the way, because it may change while the pass is at work.
 */
import type { MaintenanceRequest } from '../../routines/memory/MemoryMaintenance.ts'
import { isTerminalFailureCode, routineFailureCode } from '../../runtime/stages/failureCodes.ts'
import { routineBatchSize } from '../../runtime/stages/routineBatchSize.ts'
import { AgentRunBudgets, timeLeft } from '../../runtime/stages/stageBudgets.ts'
import { extractRetryNotBefore } from '../../shared/errors/extractRetryNotBefore.ts'
import type { WorkspacePolicy } from '../../shared/records/actionPolicy.ts'
import type {
  AdjudicationFailure,
  AdjudicationFailureCode,
  HealthFinding,
  HealthMaintenanceResult,
  RepairReceipt,
} from '../../shared/records/memoryHealth.ts'
import { mostFindings } from '../judgments/adjudicationJudgment.ts'
import type { HealthJudgments, JudgmentOutcome } from '../judgments/HealthJudgments.ts'
import type { HealthRepairs } from '../repairs/HealthRepairs.ts'
import { repairByItself } from '../repairs/repairByItself.ts'
import type { MemoryHealthWorkerClient } from '../worker/MemoryHealthWorkerClient.ts'

export interface PassNeeds {
  worker: MemoryHealthWorkerClient
  repairs: HealthRepairs
  judgments: HealthJudgments
  /**
   * A function and not a value, so that each question gets the settings of that moment.
   */
  policy: () => Promise<WorkspacePolicy>
}

export type PassRequest = Partial<MaintenanceRequest> & {
  /** The user asked for it: the mode of maintenance does not matter. */
  isChosen?: boolean
}

/** One pass repairs and judges at most so many findings. */
const most = 48

/** No judging begins without the time to finish it, and to save what it has found. */
const timeForReviewMs =
  AgentRunBudgets.discovery.timeoutMs + AgentRunBudgets.health.timeoutMs + 30_000

/** The AI has answered, but nothing of use, also when it was asked again. */
const answerFailures = new Set(['invalid-structured-output', 'budget-reached'])
/**
 * Counts the findings that have failed so far in this pass: after the first, second and third the
 * judging may go on, the fourth ends it.
 */
const mostUselessAnswers = 4

/** Repairs what is certain, has the AI judge the rest, and counts what came of it. */
export class TidyPass {
  #needs: PassNeeds
  #request: PassRequest
  /**
   * Holds the receipts of plain repairs and of those made by judgments; its length is the number
   * of repairs reported.
   */
  #receiptIds: string[] = []
  #highImpactRepaired = 0
  #repairFailed = 0
  #isBlocked = false
  /**
   * A repair stage sets this anew, while the judging only ever turns it on.
   */
  #hasYielded = false
  /** Findings whose repair was tried in vain. */
  #unrepaired: string[] = []
  #adjudicated = 0
  #harmless = 0
  #completed = new Set<string>()
  /**
   * Keyed by fingerprint, so a finding that fails twice counts once, with its later failure.
   */
  #failures = new Map<string, AdjudicationFailure>()
  #failureCode: AdjudicationFailureCode | null = null
  #effectiveProfile: HealthMaintenanceResult['effectiveAdjudicationProfile'] = null
  #fallbackReason: string | null = null

  constructor(needs: PassNeeds, request: PassRequest) {
    this.#needs = needs
    this.#request = request
  }

  async run(): Promise<Omit<HealthMaintenanceResult, 'report'>> {
    await this.#repair()
    // Noted before the judging: with 3 receipts now and 5 afterwards, 2 came from judgments, and
    // that calls for the second repair.
    const repaired = this.#receiptIds.length
    if (!this.#isBlocked) await this.#judge()
    // What the AI has changed may have made Now.md outdated.
    const hasChanged = this.#receiptIds.length > repaired
    // A pass that has yielded must not repair again: #repair would overwrite #hasYielded and so
    // lose that the judging was cut short.
    if (hasChanged && !this.#isBlocked && !this.#hasYielded) await this.#repair()
    return this.#result()
  }

  async #repair() {
    const { repairLimit = most } = this.#request
    if (this.#request.skipRepairs) return
    const needs = { ...this.#needs, isAllowed: async () => (await this.#allowed()).repairs }
    // The limit comes after the spread so that it replaces whatever the request holds: a
    // repairLimit of 100 becomes 48, one of 5 stays 5.
    const { isLeft } = await repairByItself(needs, {
      ...this.#request,
      limit: Math.min(repairLimit, most),
      onRepair: (finding, receipt) => this.#countRepair(finding, receipt),
    })
    this.#hasYielded = isLeft
  }

  #countRepair({ fingerprint, impact }: HealthFinding, receipt: RepairReceipt) {
    const { receiptId, status, attemptKey, undoTokens } = receipt
    if (status === 'succeeded') {
      this.#receiptIds.push(receiptId)
      // Repairs made by judgments do not pass through here and are not part of this number.
      if (impact === 'critical' || impact === 'high') this.#highImpactRepaired += 1
      this.#report()
      return
    }
    this.#unrepaired.push(fingerprint)
    // Only the status 'failed' blocks the pass. A receipt that was rolled back, with an attempt
    // key and undo tokens, counts as a failed repair below but blocks nothing.
    this.#isBlocked ||= status === 'failed'
    // One that was interrupted, or refused before it changed anything, has not failed; but who asked
    // for it must not read that all is done.
    const hasFailed = status === 'failed' || (attemptKey && undoTokens.length)
    if (hasFailed || this.#request.isChosen) this.#repairFailed += 1
  }

  async #judge() {
    const { judgments, worker } = this.#needs
    const { candidateLimit = most, candidateFingerprints, recoveryStrategy } = this.#request
    const limit = Math.min(candidateLimit, most)
    // A limit of 0 turns the judging off, which is how cleanUp in MemoryTidy asks for repairs
    // alone.
    if (!limit || !(await this.#allowed()).judgments) return
    const waiting = await worker.findingsToJudge(limit, candidateFingerprints)
    if (!waiting.length) return
    this.#report()
    const fingerprints = waiting.map(({ fingerprint }) => fingerprint)
    const size = routineBatchSize(recoveryStrategy, mostFindings)
    // The user may have asked for a review. The next pass does the rest.
    await judgments.alone(async () => {
      while (fingerprints.length && (await this.#mayGoOn())) {
        // The findings are fetched again, as an earlier batch may have settled some of them. The
        // splice shortens the list before the answer is known, so the loop ends even when batches
        // come back empty; 10 fingerprints at a size of 4 make batches of at most 4, 4 and 2.
        const batch = await worker.findingsToJudge(size, fingerprints.splice(0, size))
        if (batch.length && !(await this.#judgeBatch(batch))) return
      }
    })
  }

  async #mayGoOn() {
    const { signal, yieldRequested } = this.#request
    signal?.throwIfAborted()
    // A request to yield is heeded only once something was judged or repaired, so a pass that is
    // asked early still gets something done. A lack of time stops it in any case.
    const hasWorked = this.#adjudicated + this.#receiptIds.length > 0
    this.#hasYielded ||=
      timeLeft(this.#request) < timeForReviewMs || (hasWorked && !!(await yieldRequested?.()))
    return !this.#hasYielded && (await this.#allowed()).judgments
  }

  /** Whether it is worth going on. */
  async #judgeBatch(batch: HealthFinding[]) {
    const { signal } = this.#request
    try {
      this.#count(await this.#needs.judgments.adjudicateFindings(batch, this.#request), batch)
    } catch (failure) {
      // An aborted call ends up here too; it must leave the pass as an error and not be noted as a
      // failure of the findings.
      signal?.throwIfAborted()
      const code = routineFailureCode(failure)
      const retryNotBefore = extractRetryNotBefore(failure)
      // The call failed as a whole, so each finding of the batch gets the same code.
      for (const { fingerprint: findingFingerprint } of batch)
        this.#noteFailure({ findingFingerprint, code, ...(retryNotBefore && { retryNotBefore }) })
      // An answer about one finding says nothing of the next, until there are too many such answers.
      const isOfFinding = batch.length === 1 && answerFailures.has(code) && !retryNotBefore
      return isOfFinding && this.#failures.size < mostUselessAnswers
    }
    this.#report()
    // Looks only at this batch: a failure that names a time for the next try, or a terminal code,
    // would meet the next batch as well.
    const failures = batch.flatMap(({ fingerprint }) => this.#failures.get(fingerprint) ?? [])
    return !(
      this.#isBlocked ||
      failures.some(({ code, retryNotBefore }) => retryNotBefore || isTerminalFailureCode(code))
    )
  }

  #count(outcome: JudgmentOutcome, batch: HealthFinding[]) {
    const { judged, incomplete, failures, unverified } = outcome
    this.#adjudicated += judged.length
    this.#harmless += judged.filter(({ judgment }) => judgment === 'benign').length
    this.#receiptIds.push(...judged.flatMap(({ repairReceiptId }) => repairReceiptId ?? []))
    this.#repairFailed += unverified.length
    this.#isBlocked ||= unverified.length > 0
    // Findings left incomplete without any failure mean that the review was cut short, so the rest
    // is for a later pass.
    this.#hasYielded ||= incomplete.length > 0 && !failures.length
    // Must come before the loop below, which takes a finding without a noted failure as completed.
    for (const failure of failures) this.#noteFailure(failure)
    for (const { fingerprint } of batch)
      if (!this.#failures.has(fingerprint) && !incomplete.includes(fingerprint))
        this.#completed.add(fingerprint)
    this.#effectiveProfile = outcome.effectiveProfile ?? this.#effectiveProfile
    this.#fallbackReason = outcome.fallbackReason ?? this.#fallbackReason
  }

  #noteFailure(failure: AdjudicationFailure) {
    this.#failures.set(failure.findingFingerprint, failure)
    // The first code stays unless a terminal one follows, which replaces whatever was there.
    if (!this.#failureCode || isTerminalFailureCode(failure.code)) this.#failureCode = failure.code
  }

  #report() {
    this.#request.onProgress?.({
      adjudicated: this.#adjudicated,
      repaired: this.#receiptIds.length,
      judgedHarmless: this.#harmless,
    })
  }

  async #result(): Promise<Omit<HealthMaintenanceResult, 'report'>> {
    const { worker } = this.#needs
    const { skipRepairs, candidateFingerprints = [] } = this.#request
    const allowed = await this.#allowed()
    const { toJudge, needsUser, failedRepairs } = await worker.openWork()
    const mayRepair = allowed.repairs && !skipRepairs && !this.#isBlocked
    // One finding is enough to know that there is more. Those tried in vain are left out, or they
    // would ask for another pass over and over.
    const moreRepairs =
      mayRepair && (await worker.repairableFindings(1, this.#unrepaired)).length > 0
    const isLeft = await this.#leftToJudge(candidateFingerprints)
    // A requested finding that no longer waits and has not failed is done, even if this pass did
    // not judge it, for instance because a repair settled it.
    for (const fingerprint of candidateFingerprints)
      if (!isLeft(fingerprint) && !this.#failures.has(fingerprint)) this.#completed.add(fingerprint)
    // yielded is true only if work is left, so a pass that stopped with nothing more to do does
    // not ask for another. repairFailuresRemaining is null when this pass could not repair, which
    // is not the same as 0.
    return {
      repaired: this.#receiptIds.length,
      repairReceiptIds: this.#receiptIds,
      highImpactRepaired: this.#highImpactRepaired,
      repairFailed: this.#repairFailed,
      repairBlocked: this.#isBlocked,
      deferred: allowed.isPaused,
      yielded: this.#hasYielded && (moreRepairs || toJudge > 0),
      moreRepairs,
      repairFailuresRemaining: mayRepair ? failedRepairs : null,
      adjudicated: this.#adjudicated,
      judgedHarmless: this.#harmless,
      needsReview: needsUser,
      adjudicationFailed: this.#failures.size,
      adjudicationFailureCode: this.#failureCode,
      adjudicationFailures: [...this.#failures.values()],
      failedAdjudicationFingerprints: [...this.#failures.keys()],
      completedAdjudicationFingerprints: [...this.#completed].slice(0, most),
      remainingCandidates: toJudge,
      effectiveAdjudicationProfile: this.#effectiveProfile,
      adjudicationFallbackReason: this.#fallbackReason?.slice(0, 500) ?? null,
    }
  }

  async #leftToJudge(fingerprints: string[]) {
    const left = fingerprints.length
      ? await this.#needs.worker.findingsToJudge(100, fingerprints)
      : []
    return (wanted: string) => left.some(({ fingerprint }) => fingerprint === wanted)
  }

  /** The user may change the settings at any time. */
  async #allowed() {
    const { globalPaused, memoryMaintenance } = await this.#needs.policy()
    const { paused, mode } = memoryMaintenance
    const isPaused = globalPaused || paused
    // A press by the user overrides the mode 'observe', but not a pause, and it does not bring in
    // the AI, which needs the mode 'autonomous'.
    return {
      isPaused,
      repairs: !isPaused && (this.#request.isChosen || mode !== 'observe'),
      judgments: !isPaused && mode === 'autonomous',
    }
  }
}
