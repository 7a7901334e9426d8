/*
 * Leads the AI through one review and gathers judgments and failures by fingerprint. An answer is
 * added to the saved passes before it is parsed, under a key made from what the question rests on;
 * a later run with the same input replays those passes and asks only for what they leave open. The
 * steps share the two maps of judgments and failures, where a judgment outranks a failure. When
 * repairs have failed before, one expanded question replaces the usual first answer, correction
 * and closer look.
 */
import type { RuntimeRegistry } from '../../runtime/registry/RuntimeRegistry.ts'
import { routineFailureCode } from '../../runtime/stages/failureCodes.ts'
import { type AiPlan, RetryAllowance } from '../../runtime/stages/RetryAllowance.ts'
import { runAiStage } from '../../runtime/stages/runAiStage.ts'
import {
  AgentRunBudgets,
  claimRetryOrYield,
  remainingTime,
  timeLeft,
} from '../../runtime/stages/stageBudgets.ts'
import { extractRetryNotBefore } from '../../shared/errors/extractRetryNotBefore.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { HealthAdjudication } from '../../shared/records/healthAdjudication.ts'
import type { AdjudicationFailure, HealthFinding } from '../../shared/records/memoryHealth.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import { jsonSchemaOfOutput } from './adjudicationJudgment.ts'
import { buildAdjudicationPrompt } from './buildAdjudicationPrompt.ts'
import { findPossibleTargets } from './findPossibleTargets.ts'
import type { ReviewOutcome, ReviewRequest } from './HealthFindingAdjudicator.ts'
import { isCompletelyPacked, packAdjudicationEvidence } from './packAdjudicationEvidence.ts'
import { type ParsedAnswer, parseAdjudicationOutput } from './parseAdjudicationOutput.ts'
import { type Pass, SavedPasses } from './SavedPasses.ts'

interface Place {
  memory: Pick<MemoryRepository, 'readWhole'>
  registry: RuntimeRegistry
  workspaceId: string
  workspacePath: string
  profile: RunProfile
}

const afterFailedRepair =
  'A verified prior repair failed. Choose a materially different effect; do not repeat any failed plan.'

/** The AI says in such words that it would have to see more. */
const wantsMore =
  /truncat|insufficient|not supplied|context|separate review|related record|sibling/i

/**
 * One review of a few findings: a question about all of them, another one about those whose judgment
 * was not valid, and a closer look at each that the AI could not settle from the beginnings of its
 * documents.
 */
export class FindingReview {
  #place: Place
  #request: ReviewRequest
  #passes: SavedPasses
  #plan: AiPlan
  #retries
  #judgments = new Map<string, HealthAdjudication>()
  #failures = new Map<string, AdjudicationFailure>()
  /** Until when the AI wants to be left alone. */
  #wait: Pick<AdjudicationFailure, 'code' | 'retryNotBefore'> | undefined

  constructor(place: Place, request: ReviewRequest) {
    const { findings, documents, recovery, stages, retries = new RetryAllowance() } = request
    // A new revision of any document in the memory, not just of a subject, gives another hash, and
    // so does another AI profile. Answers for the old state then lie under another key.
    const evidence = JSON.stringify([
      place.workspaceId,
      findings.map(({ fingerprint, ruleVersion, subjects, evidence }) => {
        return [fingerprint, ruleVersion, subjects, evidence]
      }),
      documents.map(({ id, revision }) => [id, revision]),
      place.profile,
    ])
    this.#place = place
    this.#request = request
    this.#retries = retries
    this.#plan = {
      evidenceRevision: sha256Hex(evidence),
      implementationRevision: 'health-review-repair-1',
    }
    // Recovery counts here but not in the plan above. As it holds planningCalls, raising that
    // number leads to a fresh key.
    const key = sha256Hex(JSON.stringify(['health-review-v5', evidence, [...recovery]]))
    this.#passes = new SavedPasses(stages, key)
  }

  async run(): Promise<ReviewOutcome> {
    await this.#passes.load()
    const { findings, recovery } = this.#request
    if (recovery.size) await this.#findOtherRepairs()
    else {
      // The default runs only when nothing is saved. The iteration has ended by then, so later
      // stays empty although #ask has added its pass, and the answer is not taken twice.
      const [first = await this.#ask(findings), ...later] = this.#passes.list
      const { issues } = this.#take(first, findings)
      for (const pass of later) this.#take(pass, findings)
      await this.#correct(issues)
      await this.#lookCloser()
    }
    // Both ways leave at least one pass behind or throw before this. The last one names the AI for
    // the whole review, even if earlier passes ran with another.
    const { effectiveProfile, fallbackReason } = this.#passes.list.at(-1)!
    return {
      adjudications: [...this.#judgments.values()],
      failures: [...this.#failures.values()],
      effectiveProfile,
      fallbackReason,
    }
  }

  /** After a repair that has failed, the AI sees more at once, and has one try. */
  async #findOtherRepairs() {
    const { findings } = this.#request
    let [pass] = this.#passes.list
    // A saved pass is the one try: it is taken again even if its answer was not valid. A failed
    // call is not caught here and ends the review.
    if (!pass) {
      await this.#claimRetry()
      pass = await this.#ask(findings, { issues: [afterFailedRepair], isExpanded: true })
    }
    this.#take(pass, findings)
    // An answer given on documents that were cut short loses its operations, however sure it
    // sounds.
    for (const finding of findings)
      if (!this.#isSeenWhole(finding, findings))
        this.#withdraw(
          finding,
          'The full records exceed the bounded recovery-evidence allowance. Original records are retained.',
        )
  }

  /** Asks once more for the judgments that are missing. */
  async #correct(issues: string[]) {
    const missing = this.#request.findings.filter(
      ({ fingerprint }) => !this.#judgments.has(fingerprint),
    )
    if (!missing.length) return
    try {
      await this.#claimRetry()
      this.#take(await this.#ask(missing, { issues }), missing)
    } catch (failure) {
      // A cancelled review must end here, not go on as if the AI had failed.
      this.#request.signal?.throwIfAborted()
      const fault = this.#note(failure)
      for (const { fingerprint } of missing)
        this.#failures.set(fingerprint, { findingFingerprint: fingerprint, ...fault })
      // With ten of twelve findings judged, the ten go on and the two are listed as failures. With
      // none judged there is nothing to keep, so the caller gets the failure itself.
      if (!this.#judgments.size) throw failure
    }
  }

  async #lookCloser() {
    const { findings } = this.#request
    for (const finding of findings) {
      const judgment = this.#judgments.get(finding.fingerprint)
      if (!judgment) continue
      const isUnsure = judgment.judgment === 'unresolved' && wantsMore.test(judgment.rationale)
      // Packing depends on which findings share the question: documents cut short among twelve may
      // fit when one finding is asked about alone with expanded evidence. So even a settled
      // judgment gets a closer look if it rested on cut documents.
      if (isUnsure || !this.#isSeenWhole(finding, findings, false))
        await this.#lookCloserAt(finding, judgment)
    }
  }

  async #lookCloserAt(finding: HealthFinding, judgment: HealthAdjudication) {
    const { fingerprint: findingFingerprint } = finding
    // Keeps the rationale of the earlier judgment but none of its operations, and marks it as
    // incomplete. Without a fault it is merely unfinished, not failed.
    const leaveOpen = (fault?: Omit<AdjudicationFailure, 'findingFingerprint'>) => {
      const open = { ...unresolved(judgment), reviewIncomplete: true }
      this.#judgments.set(findingFingerprint, open)
      if (fault) this.#failures.set(findingFingerprint, { findingFingerprint, ...fault })
    }
    // A saved closer look counts only if its answer is valid for this finding; otherwise the AI is
    // asked again.
    let pass = this.#passes.list.findLast(
      (one) =>
        one.expandedFinding === findingFingerprint &&
        !parseAdjudicationOutput(one, [finding], this.#request).failures.size,
    )
    if (!pass) {
      const { signal } = this.#request
      const hasTime = timeLeft(this.#request) >= AgentRunBudgets.health.timeoutMs
      // No call is begun unless a full health stage still fits. Once the AI has named a time to
      // come back, findings without a saved closer look get that same time and no call.
      if (this.#wait || !hasTime) return leaveOpen(this.#wait)
      try {
        pass = await this.#ask([finding], { isExpanded: true })
      } catch (failure) {
        signal?.throwIfAborted()
        const fault = this.#note(failure)
        return leaveOpen(fault.code === 'budget-reached' ? undefined : fault)
      }
    }
    const { failures } = this.#take(pass, [finding])
    const code = failures.get(findingFingerprint)
    // #take has passed over this failure, since the finding has a judgment already. That judgment
    // was the one in doubt, so it must not stand.
    if (code) leaveOpen({ code })
    else if (!this.#isSeenWhole(finding, [finding]))
      this.#withdraw(
        finding,
        'The full records exceed the bounded evidence allowance. No file changes or harmless disposition were applied.',
      )
  }

  /** Whether the AI sees the whole documents of a finding when it is asked about all these. */
  #isSeenWhole(finding: HealthFinding, asked: HealthFinding[], isExpanded = true) {
    const { subjects } = this.#request
    return isCompletelyPacked(finding, packAdjudicationEvidence(asked, subjects, isExpanded))
  }

  #withdraw({ fingerprint }: HealthFinding, rationale: string) {
    const judgment = this.#judgments.get(fingerprint)
    if (judgment) this.#judgments.set(fingerprint, { ...unresolved(judgment), rationale })
  }

  /** Takes over the judgments of an answer. */
  #take(pass: Pass, findings: HealthFinding[]): ParsedAnswer {
    const parsed = parseAdjudicationOutput(pass, findings, this.#request)
    // A later judgment replaces an earlier one and clears its failure. The other way round, a
    // failure leaves an earlier judgment as it is.
    for (const [fingerprint, judgment] of parsed.judgments) {
      this.#judgments.set(fingerprint, judgment)
      this.#failures.delete(fingerprint)
    }
    for (const [findingFingerprint, code] of parsed.failures)
      if (!this.#judgments.has(findingFingerprint))
        this.#failures.set(findingFingerprint, { findingFingerprint, code })
    return parsed
  }

  async #ask(findings: HealthFinding[], { issues = [] as string[], isExpanded = false } = {}) {
    const { documents, subjects, recovery, signal } = this.#request
    const { memory, registry, ...place } = this.#place
    const possible = findPossibleTargets(findings, documents, { texts: subjects, isExpanded })
    const targets = await memory.readWhole(possible)
    const stage = issues.length ? 'repair' : 'health'
    const { timeoutMs, maxTurns } = AgentRunBudgets[stage]
    const { text, value, configuration } = await runAiStage(registry, {
      ...place,
      signal,
      stage,
      mode: 'health-adjudication',
      timeoutMs: remainingTime(timeoutMs, this.#request),
      execution: { maxTurns, toolFree: true },
      outputSchema: jsonSchemaOfOutput(),
      acceptsWords: true,
      prompt: buildAdjudicationPrompt({
        findings,
        subjects,
        targets,
        issues,
        isExpanded,
        recovery,
      }),
    })
    // The mark lets #lookCloserAt find its own answer again. An expanded question in recovery
    // covers all findings, so it gets none.
    const pass: Pass = {
      text,
      value,
      effectiveProfile: configuration?.effective ?? null,
      fallbackReason: configuration?.fallbackReason ?? null,
      ...(isExpanded && !recovery.size && { expandedFinding: findings[0]!.fingerprint }),
    }
    await this.#passes.add(pass)
    return pass
  }

  #claimRetry() {
    const budget = { ...this.#request, retries: this.#retries }
    return claimRetryOrYield(budget, this.#request.signal, this.#plan)
  }

  #note(failure: unknown) {
    const retryNotBefore = extractRetryNotBefore(failure)
    const fault = { code: routineFailureCode(failure), ...(retryNotBefore && { retryNotBefore }) }
    // Kept for the rest of the review: a later failure that names no time leaves it in place.
    if (retryNotBefore) this.#wait = fault
    return fault
  }
}

function unresolved(judgment: HealthAdjudication): HealthAdjudication {
  return { ...judgment, judgment: 'unresolved', operations: [] }
}
