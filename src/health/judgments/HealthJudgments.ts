/*
 * Takes doubtful findings through an AI review and applies the judgments one after another.
 * Planning comes first: it counts a new call for findings whose repairs have failed and drops
 * those with no plan left. The adjudicator then answers, and a judgment is completed with the
 * revisions it rests on, applied and recorded before the next one is touched. A single finding
 * chosen by the user takes the lock against parallel reviews by itself; adjudicateFindings does
 * not look at that lock, so a batch that must not overlap another has to run inside alone.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { findingBasis, matchesFinding } from '../../shared/node/health/findingIdentity.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { WorkspacePolicy } from '../../shared/records/actionPolicy.ts'
import {
  findingReviewVersion,
  type HealthAdjudication,
} from '../../shared/records/healthAdjudication.ts'
import type {
  AdjudicationFailure,
  AdjudicationFailureCode,
  HealthFinding,
} from '../../shared/records/memoryHealth.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { HealthPorts } from '../HealthPorts.ts'
import { noteActivity } from '../noteActivity.ts'
import type { HealthRepairs } from '../repairs/HealthRepairs.ts'
import type { HealthScans } from '../scans/HealthScans.ts'
import type { MemoryHealthWorkerClient } from '../worker/MemoryHealthWorkerClient.ts'
import { applyJudgment, mostPlanningCalls } from './applyJudgment.ts'
import type { RepairRecovery } from './buildAdjudicationPrompt.ts'
import type {
  HealthFindingAdjudicator,
  ReviewOptions,
  ReviewOutcome,
  ReviewRequest,
} from './HealthFindingAdjudicator.ts'
import { repairPlanIdentity } from './repairPlanIdentity.ts'

interface Needs {
  memory: MemoryRepository
  worker: MemoryHealthWorkerClient
  scans: HealthScans
  repairs: HealthRepairs
  adjudicator: Pick<HealthFindingAdjudicator, 'review'>
  policy: () => Promise<WorkspacePolicy>
  ports: HealthPorts
}

interface Options extends ReviewOptions {
  /** The user asked for it: it is applied whatever may happen by itself. */
  isChosen?: boolean
}

/** What became of findings that were given to the AI. */
export interface JudgmentOutcome {
  /** Complete, whatever they say. */
  judged: HealthAdjudication[]
  /** To be judged again, though nothing went wrong. */
  incomplete: string[]
  failures: AdjudicationFailure[]
  /** Repairs that could not be taken back. */
  unverified: string[]
  effectiveProfile: RunProfile | null
  fallbackReason: string | null
}

/** Has the AI judge doubtful findings, and does what it says where that is safe. */
export class HealthJudgments {
  #needs: Needs
  #isReviewing = false

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Judges one finding because the user asks for it. */
  async adjudicate(fingerprint: string) {
    const { worker, memory, policy, ports, scans } = this.#needs
    // Only a review under way gives undefined here, since adjudicateFindings answers with an
    // object even if nothing was asked. The finding and the pause are looked up inside, so they
    // are fresh when the work begins.
    const judged = await this.alone(async () => {
      const finding = await worker.finding(fingerprint)
      const { globalPaused, memoryMaintenance } = await policy()
      if (globalPaused || memoryMaintenance.paused)
        throw new ProductError('policy-blocked', 'Memory maintenance is paused.')
      if (finding.state !== 'open' || !finding.adjudicatable)
        throw new ProductError('unsupported', 'This finding is not available for AI review.')
      const { workspaceId } = memory.manifest
      // Comes before the finding is planned or recorded, so a failure here stops the review with
      // no judgment changed.
      await ports.choices?.beforeChoice({ workspaceId, targetId: fingerprint })
      return this.adjudicateFindings([finding], { isChosen: true })
    })
    if (!judged) throw new ProductError('conflict', 'Candidate review is already running')
    return (await worker.current()) ?? scans.run({ trigger: 'manual' })
  }

  /** Lets no other review run beside the work. Answers nothing when one is under way. */
  async alone<T>(work: () => Promise<T>) {
    // No await stands between the check and the change, so two callers can't both get in. The
    // second is turned away, not queued. Work that itself answers undefined would look the same as
    // being turned away.
    if (this.#isReviewing) return undefined
    this.#isReviewing = true
    try {
      return await work()
    } finally {
      this.#isReviewing = false
    }
  }

  /** Judges up to twelve findings, and applies each judgment. Fails when the AI cannot be asked. */
  async adjudicateFindings(findings: HealthFinding[], options: Options = {}) {
    const { worker, memory, adjudicator, scans } = this.#needs
    const { reviewed, recovery } = await this.#planReview(findings, options.isChosen)
    const outcome: JudgmentOutcome = {
      judged: [],
      incomplete: [],
      failures: [],
      unverified: [],
      effectiveProfile: null,
      fallbackReason: null,
    }
    // Planning may have settled all of them. Then the AI is not asked and no activity is noted.
    if (!reviewed.length) return outcome
    const count = reviewed.length === 1 ? '1 candidate is' : `${reviewed.length} candidates are`
    const only = reviewed.length === 1 ? reviewed[0]!.fingerprint : null
    await noteActivity(worker, {
      type: 'adjudication',
      outcome: 'recorded',
      title: 'Candidate review started',
      detail: `${count} being reviewed against bounded current evidence.`,
      findingFingerprint: only,
    })
    // Read once, before the AI is asked: complete() looks up link targets and the patched document
    // in these same lists, not in the memory as it is after the answer.
    const documents = memory.snapshot()
    const paths = new Set(reviewed.flatMap((finding) => finding.subjects.map(({ path }) => path)))
    const subjects = await memory.readWhole(documents.filter(({ path }) => paths.has(path)))
    let review: ReviewOutcome
    try {
      const request = { findings: reviewed, documents, subjects, recovery }
      review = await adjudicator.review({ ...options, ...request })
    } catch (failure) {
      const reason = failure instanceof Error && failure.message
      await noteActivity(worker, {
        type: 'adjudication',
        // Whoever has stopped it knows.
        outcome: options.signal?.aborted ? 'cancelled' : 'failed',
        title: 'Candidate review paused',
        detail: `Candidate review stopped: ${reason || 'AI candidate review is unavailable'}`,
        findingFingerprint: only,
      })
      throw failure
    }
    const { effectiveProfile, fallbackReason, failures } = review
    Object.assign(outcome, { effectiveProfile, fallbackReason })
    outcome.failures.push(...failures)
    for (const judgment of review.adjudications) {
      const finding = reviewed.find(
        ({ fingerprint }) => fingerprint === judgment.findingFingerprint,
      )
      if (!finding) continue
      // Stops between two judgments: those already applied stay recorded, the rest are not
      // applied.
      options.signal?.throwIfAborted()
      // Without this, complete() would start the count at zero and lose the failed plans.
      const repairRecovery = recovery.get(finding.fingerprint)
      const completed = complete({ ...judgment, repairRecovery }, finding, { documents, subjects })
      await this.#apply(completed, outcome, options)
    }
    await this.#noteEnd(outcome)
    if (outcome.judged.some(({ judgment }) => judgment === 'benign'))
      await scans.run({ trigger: 'repair' })
    return outcome
  }

  /** Which findings to ask about, and what has failed for them. Each gets only so many new plans. */
  async #planReview(findings: HealthFinding[], isChosen = false) {
    const { worker } = this.#needs
    const known = await worker.adjudications(findings.map(({ fingerprint }) => fingerprint))
    const recovery = new Map<string, RepairRecovery>()
    const settled = new Set<HealthFinding>()
    const planned: HealthAdjudication[] = []
    for (const judgment of known) {
      const finding = findings.find(
        ({ fingerprint }) => fingerprint === judgment.findingFingerprint,
      )!
      const { repairRecovery: earlier } = judgment
      // Judgments without failed plans, or that no longer match their finding, leave no recovery
      // entry: the finding is reviewed as if for the first time.
      if (!earlier?.failedPlans.length || !matchesFinding(judgment, finding)) continue
      // A single failed plan with an uncertain effect is enough, however few calls were made.
      const isHopeless =
        earlier.planningCalls >= mostPlanningCalls ||
        earlier.failedPlans.some(({ effect }) => effect === 'uncertain')
      // What the user has chosen goes ahead all the same. Otherwise the finding is recorded as
      // complete and left out of the question.
      if (isHopeless && !isChosen) {
        settled.add(finding)
        planned.push({ ...judgment, reviewIncomplete: false })
        continue
      }
      // A finding with no calls so far goes out with a count of one. One that the user chooses at
      // the limit stays at the limit.
      const planningCalls = Math.min(earlier.planningCalls + 1, mostPlanningCalls)
      const repairRecovery = { ...earlier, planningCalls }
      recovery.set(finding.fingerprint, repairRecovery)
      // Before the AI is asked: a crash counts as a call, too.
      planned.push({ ...judgment, reviewIncomplete: true, repairRecovery })
    }
    if (planned.length) await worker.recordAdjudications(planned)
    return { reviewed: findings.filter((finding) => !settled.has(finding)), recovery }
  }

  /** Each judgment is kept as soon as it is applied: what has failed must not be tried again. */
  async #apply(judgment: HealthAdjudication, outcome: JudgmentOutcome, options: Options) {
    const { worker } = this.#needs
    // From here on, what applyJudgment gives back is recorded, noted and sorted, not what the AI
    // said.
    const { judgment: applied, effect } = await applyJudgment(this.#needs, judgment, options)
    await worker.recordAdjudications([applied])
    const { findingFingerprint, rationale } = applied
    await noteActivity(worker, {
      type: 'adjudication',
      outcome: 'completed',
      title: `Candidate adjudicated as ${applied.judgment}`,
      detail: rationale,
      findingFingerprint,
    })
    // Stands apart from the sorting below: an unverified finding also lands in judged or in
    // failures.
    if (effect === 'uncertain') outcome.unverified.push(findingFingerprint)
    // A finding goes into one of three lists at most. A complete judgment is judged, an incomplete
    // one with an effect is a failure, and one without is incomplete. A failed closer look leaves
    // both a failure and an unresolved judgment for the same finding, so the last check keeps it
    // from being listed twice.
    if (!applied.reviewIncomplete) outcome.judged.push(applied)
    else if (effect)
      outcome.failures.push({ findingFingerprint, code: 'invalid-structured-output' })
    else if (!outcome.failures.some((failure) => failure.findingFingerprint === findingFingerprint))
      outcome.incomplete.push(findingFingerprint)
  }

  /**
   * With one finding judged and two failures, the first of them stale-evidence, the detail reads:
   * 1 judgment was recorded; 2 reviews need retry after failing revision validation. The first
   * failure names the stage for all, and incomplete findings are not mentioned.
   */
  #noteEnd({ judged, failures }: JudgmentOutcome) {
    const recorded = `${judged.length} ${judged.length === 1 ? 'judgment was' : 'judgments were'} recorded`
    const [first] = failures
    const retries = failures.length === 1 ? 'review needs' : 'reviews need'
    return noteActivity(this.#needs.worker, {
      type: 'adjudication',
      outcome: first ? 'failed' : 'completed',
      title: first ? 'Candidate reviews need retry' : 'Candidate review completed',
      detail: first
        ? `${recorded}; ${failures.length} ${retries} retry after failing ${stageOf(first.code)}.`
        : `${recorded}.`,
    })
  }
}

/** Adds what the judgment rests on, as the AI saw it: it holds only as long as that stays. */
function complete(
  judgment: HealthAdjudication,
  finding: HealthFinding,
  { documents, subjects }: Pick<ReviewRequest, 'documents' | 'subjects'>,
): HealthAdjudication {
  const { operations, repairRecovery } = judgment
  // Only links add targets. A link whose target is not among the documents adds nothing here,
  // though the operation stays in the judgment.
  const targets = operations.flatMap((operation) => {
    const target =
      operation.type === 'link' && documents.find(({ id }) => id === operation.targetId)
    return target ? [{ documentId: target.id, path: target.path, revision: target.revision }] : []
  })
  // The first operation alone decides whether a patched document goes into the plan's identity.
  // Without any operation the judgment gets no repairPlan.
  const [operation] = operations
  const patched =
    operation?.type === 'patch' ? subjects.find(({ id }) => id === operation.documentId) : undefined
  // The key hashes the same basis that is stored beside it, together with the review version, so a
  // change of either gives another key.
  const basis = findingBasis(finding)
  return {
    ...judgment,
    reviewVersion: findingReviewVersion,
    reviewKey: sha256Hex(JSON.stringify([`health-resolution-v${findingReviewVersion}`, basis])),
    findingBasis: basis,
    reviewedSubjects: finding.subjects.flatMap(({ path, revision }) =>
      revision ? [{ path, revision }] : [],
    ),
    reviewedTargets: targets,
    repairRecovery: repairRecovery ?? { implementation: 1, planningCalls: 0, failedPlans: [] },
    ...(operation && { repairPlan: repairPlanIdentity(finding, patched, operations) }),
  }
}

const stages: Partial<Record<AdjudicationFailureCode, string>> = {
  'unverifiable-evidence': 'evidence validation',
  'stale-evidence': 'revision validation',
  'unsafe-operation': 'operation validation',
  'invalid-request': 'provider request validation',
  'invalid-structured-output': 'structured-output validation',
}

/**
 * Codes without an entry, such as budget-reached, are put down to provider execution.
 */
function stageOf(code: AdjudicationFailureCode) {
  return stages[code] ?? 'provider execution'
}
